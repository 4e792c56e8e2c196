// How soon the first check of the testing stage runs after a click on "Run checks", also with a pipeline service that is far
// away and a long history, and how much the window is sent while a check prints. `node bench/run.mjs checks`

import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Result } from '../main/core/result'
import { ensureCheckout } from '../main/git'
import { patchRun, startRun } from '../main/session'
import { must } from '../main/session/for-tests'
import { pushesOf } from '../main/shell/window/news'
import { createCheck, createFindings, updateCheck } from '../main/stages/build'
import { registerTestingStage } from '../main/stages/checks'
import type { Stage07View } from '../main/stages/checks/records'
import { store } from '../main/stages/checks/store'
import { suiteFor } from '../main/stages/checks/suite'
import { isIdle } from '../main/stages/common/work'
import { serverProcess } from '../services/for-tests/process'
import { fillRepository, startProject } from './project'

const FILES = 5000
const EARLIER_RUNS = 30
/** Of each of the eight checks. */
const FEW = 4
const MANY = 40
const FAR_MS = 50
const ROUNDS = 3
const PRINTING_MS = 3000
const LONGEST_MS = 120_000
const GOALS = { firstLineMs: 1000, push: 10_000, perSecond: 4.5 }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const MODULES = join(import.meta.dirname, '../node_modules')

const PRODUCT = {
  '.gitignore': 'node_modules\n',
  'package.json': JSON.stringify({
    name: 'shop',
    type: 'module',
    devDependencies: { eslint: '*' },
    scripts: { test: 'node print.js' },
  }),
  'eslint.config.js': 'export default []\n',
  'print.js': `let left = 1000
const timer = setInterval(() => {
  console.log('GET /tickets/' + left + ' answered 200 with 14 tickets after ' + (left % 7) + ' ms')
  if (!left--) clearInterval(timer)
}, 10)
`,
}

/** As if the package manager had done it. */
function installTools(root: string): void {
  const modules = join(root, 'node_modules')
  mkdirSync(join(modules, '.bin'), { recursive: true })
  symlinkSync(join(MODULES, 'eslint'), join(modules, 'eslint'), 'dir')
  symlinkSync(join(MODULES, '.bin/eslint'), join(modules, '.bin/eslint'))
  writeFileSync(join(modules, '.package-lock.json'), '{}')
}

/** Between here and the pipeline service. */
let delayMs = 0
const fetchNow = globalThis.fetch
globalThis.fetch = async (...request) => {
  await new Promise(resolve => setTimeout(resolve, delayMs))
  return fetchNow(...request)
}

const { log } = console
const server = await serverProcess(join(folder, 'services'))
try {
  const repositoryUrl = fillRepository(folder, FILES, PRODUCT)
  const { shell, id, stages } = await startProject(folder, server, { repositoryUrl, stage: 7 })
  registerTestingStage()
  const ensured = await ensureCheckout(id, repositoryUrl, process.env)
  if (!ensured.ok) throw new Error(ensured.message)
  installTools(ensured.checkout.path)

  /** As if somebody had tested elsewhere: every check has found so much. */
  const earlierRun = async (findings: number) => {
    const run = must(await startRun(id, 7, { trigger: 'user' }))
    for (const { toolId, name } of suiteFor(stages.find(({ number }) => number === 7)!)) {
      const check = must(await createCheck(run.id, { toolId, name, status: 'queued' }))
      const found = Array.from({ length: findings }, (_, at) => ({
        severity: 'medium' as const,
        title: `'unused${at}' is defined but never used. Allowed unused vars must match /^_/u`,
        file: `src/${at}/${at}.js`,
        line: at + 1,
        rule: 'no-unused-vars',
        snippet: Array.from({ length: 5 }, (_, line) => `${at + line} | export const x = ${at}`).join('\n'),
        fixHint: 'ESLint: no-unused-vars (https://eslint.org/docs/latest/rules/no-unused-vars)',
      }))
      if (findings) must(await createFindings(check.id, found))
      must(await updateCheck(check.id, { status: findings ? 'failed' : 'passed', summary: 'Done' }))
    }
    must(await patchRun(run.id, { status: 'needs_review' }))
  }

  const window = shell.windows.create()
  const shown = () => window.pushed.at(-1)?.[1] as Stage07View | undefined
  const ask = async (what: string, ...more: unknown[]) =>
    must((await shell.ask(`stage07:${what}`, id, ...more)) as Result<Stage07View>)
  const idle = async () => isIdle(must(await store.recordOf(id)), LONGEST_MS)

  /** From the click to the first line in a check's terminal, at best: whatever else runs here only adds to it. */
  const firstLine = async (prepare = async () => {}) => {
    const times: number[] = []
    for (let left = ROUNDS; left; left--) {
      const farMs = delayMs
      delayMs = 0
      await prepare()
      await ask('state', true)
      await idle()
      const last = (await ask('state')).run?.id
      delayMs = farMs
      const from = performance.now()
      await ask('start')
      const isThere = () => {
        const view = shown()
        if (view?.error) throw new Error(view.error)
        return view?.run?.id !== last && view?.live?.key.startsWith('check:') && view.live.lines.length > 0
      }
      while (!isThere()) await new Promise(resolve => setTimeout(resolve, 2))
      times.push(performance.now() - from)
      await ask('cancel')
      await idle()
    }
    return Math.min(...times)
  }

  /** How often the window is sent something while a check prints, and how much at most, but for the first time. */
  const sentWhilePrinting = async (findings: number) => {
    await earlierRun(findings)
    await ask('state', true)
    await ask('rerun', 'unit')
    const isPrinting = () => shown()?.live?.lines.some(({ text }) => text.startsWith('GET'))
    while (!isPrinting()) await new Promise(resolve => setTimeout(resolve, 2))
    const { next } = pushesOf()
    next(...window.pushed.at(-1)!)
    const count = window.pushed.length
    const from = performance.now()
    await new Promise(resolve => setTimeout(resolve, PRINTING_MS))
    const pushed = window.pushed.slice(count)
    const seconds = (performance.now() - from) / 1000
    await ask('cancel')
    await idle()
    const sizes = pushed.map(([channel, value]) => JSON.stringify(next(channel, value)).length)
    return { perSecond: pushed.length / seconds, most: Math.max(...sizes) }
  }

  // What the work says of itself is no figure.
  console.log = () => {}
  let isGood = true
  const tell = (what: string, value: number, unit: string, goal: number) => {
    isGood &&= value <= goal
    log(`${value <= goal ? 'ok  ' : 'SLOW'} ${what}: ${value.toFixed(unit ? 0 : 1)}${unit} (goal ${goal})`)
  }
  tell('first line', await firstLine(), ' ms', GOALS.firstLineMs)
  delayMs = FAR_MS
  tell(`the service ${FAR_MS} ms away`, await firstLine(), ' ms', GOALS.firstLineMs)
  delayMs = 0
  for (let left = EARLIER_RUNS; left; left--) await earlierRun(0)
  const long = `after ${EARLIER_RUNS} runs, ${8 * MANY} findings`
  tell(long, await firstLine(() => earlierRun(MANY)), ' ms', GOALS.firstLineMs)
  delayMs = FAR_MS
  tell(`${long}, ${FAR_MS} ms away`, await firstLine(() => earlierRun(MANY)), ' ms', GOALS.firstLineMs)
  delayMs = 0
  for (const findings of [FEW, MANY]) {
    const { perSecond, most } = await sentWhilePrinting(findings)
    tell(`pushes a second, ${8 * findings} findings`, perSecond, '', GOALS.perSecond)
    tell('the longest of them', most, ' characters', GOALS.push)
  }
  process.exitCode = isGood ? 0 : 1
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
