// How soon the first check of the testing stage runs after a click on "Run checks", also with a pipeline service that is far
// away and a long history, and how much the window is sent while a check prints. `node bench/run.mjs checks`

import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ensureCheckout } from '../main/git'
import { patchRun, startRun } from '../main/session'
import { must } from '../main/session/for-tests'
import type { Stage } from '../main/session/records'
import { pushesOf } from '../main/shell/window/news'
import { createCheck, createFindings, updateCheck } from '../main/stages/build'
import { registerTestingStage } from '../main/stages/checks'
import type { Stage07View } from '../main/stages/checks/records'
import { store } from '../main/stages/checks/store'
import { suiteFor } from '../main/stages/checks/suite'
import { serverProcess } from '../services/for-tests/process'
import { reportFigure } from './figures'
import { fillRepository, startProject } from './project'
import { delayRequests, openScreen, type StageScreen } from './screen'

const FILES = 5000
const EARLIER_RUNS = 30
/** The stage has eight of them. */
const CHECKS = 8
/** How much each check finds. */
const FEW_FINDINGS = 4
const MANY_FINDINGS = 40
const FAR_MS = 50
const ROUNDS = 3
const PRINTING_MS = 3000
const LONGEST_MS = 120_000
/** How soon after the click the first line is there, how many characters a push sends, and how many pushes a second. */
const GOALS = { firstLineMs: 1000, push: 10_000, perSecond: 4.5 }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const MODULES = join(import.meta.dirname, '../node_modules')

/** Its tests print a line every ten milliseconds. */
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

/** Adds a run as if somebody had tested on another computer. Each check has found so much. */
async function addEarlierRun(id: string, stage: Stage, findings: number): Promise<void> {
  const run = must(await startRun(id, stage.number, { trigger: 'user' }))
  for (const { toolId, name } of suiteFor(stage)) {
    const check = must(await createCheck(run.id, { toolId, name, status: 'queued' }))
    const found = Array.from({ length: findings }, (_, index) => ({
      severity: 'medium' as const,
      title: `'unused${index}' is defined but never used. Allowed unused vars must match /^_/u`,
      file: `src/${index}/${index}.js`,
      line: index + 1,
      rule: 'no-unused-vars',
      snippet: Array.from({ length: 5 }, (_, line) => `${index + line} | export const x = ${index}`).join(
        '\n',
      ),
      fixHint: 'ESLint: no-unused-vars (https://eslint.org/docs/latest/rules/no-unused-vars)',
    }))
    if (findings) must(await createFindings(check.id, found))
    must(await updateCheck(check.id, { status: findings ? 'failed' : 'passed', summary: 'Done' }))
  }
  must(await patchRun(run.id, { status: 'needs_review' }))
}

interface Situation {
  /** How far away the pipeline service is, in milliseconds. */
  farMs?: number
  /** Comes before each round, and doesn't count. */
  prepare?: () => Promise<void>
}

/** From the click to the first line in a check's terminal, at best: whatever else runs here only adds to it. */
async function timeToFirstLine(
  { shownView, ask, waitUntilIdle }: StageScreen<Stage07View>,
  { farMs = 0, prepare = async () => {} }: Situation = {},
): Promise<number> {
  const times: number[] = []
  while (times.length < ROUNDS) {
    delayRequests(0)
    await prepare()
    await ask('state', true)
    await waitUntilIdle()
    const previousRunId = (await ask('state')).run?.id

    delayRequests(farMs)
    const start = performance.now()
    await ask('start')
    const isLineThere = () => {
      const view = shownView()
      if (view?.error) throw new Error(view.error)
      const isNewRun = view?.run?.id !== previousRunId
      return isNewRun && view?.live?.key.startsWith('check:') && view.live.lines.length > 0
    }
    while (!isLineThere()) await wait(2)
    times.push(performance.now() - start)

    await ask('cancel')
    await waitUntilIdle()
  }
  delayRequests(0)
  return Math.min(...times)
}

/** How often the window is sent something while a check prints, and how many characters at most. */
async function measurePushes({ window, shownView, ask, waitUntilIdle }: StageScreen<Stage07View>) {
  await ask('state', true)
  await ask('rerun', 'unit')
  const isPrinting = () => shownView()?.live?.lines.some(({ text }) => text.startsWith('GET'))
  while (!isPrinting()) await wait(2)

  // The first push of a view sends all of it, and later ones only what is new. So the first doesn't count.
  const { next } = pushesOf()
  next(...window.pushed.at(-1)!)
  const earlierPushes = window.pushed.length
  const start = performance.now()
  await wait(PRINTING_MS)
  const pushes = window.pushed.slice(earlierPushes)
  const seconds = (performance.now() - start) / 1000

  await ask('cancel')
  await waitUntilIdle()
  const lengths = pushes.map(([channel, value]) => JSON.stringify(next(channel, value)).length)
  return { perSecond: pushes.length / seconds, longest: Math.max(...lengths) }
}

function reportFirstLine(what: string, ms: number): void {
  reportFigure(what, { value: ms, shown: `${ms.toFixed(0)} ms`, goal: GOALS.firstLineMs })
}

const server = await serverProcess(join(folder, 'services'))
try {
  const repositoryUrl = fillRepository(folder, FILES, PRODUCT)
  const { shell, id, stages } = await startProject(folder, server, { repositoryUrl, stage: 7 })
  const stage = stages.find(({ number }) => number === 7)!
  registerTestingStage()
  const ensured = await ensureCheckout(id, repositoryUrl, process.env)
  if (!ensured.ok) throw new Error(ensured.message)
  installTools(ensured.checkout.path)
  const screen = openScreen<Stage07View>(shell, {
    area: 'stage07',
    projectId: id,
    store,
    longestWorkMs: LONGEST_MS,
  })

  // The application prints what it does, and would bury the figures.
  console.log = () => {}
  reportFirstLine('first line', await timeToFirstLine(screen))
  reportFirstLine(`the service ${FAR_MS} ms away`, await timeToFirstLine(screen, { farMs: FAR_MS }))

  for (let count = 0; count < EARLIER_RUNS; count++) await addEarlierRun(id, stage, 0)
  const longHistory = `after ${EARLIER_RUNS} runs, ${CHECKS * MANY_FINDINGS} findings`
  const prepare = () => addEarlierRun(id, stage, MANY_FINDINGS)
  reportFirstLine(longHistory, await timeToFirstLine(screen, { prepare }))
  reportFirstLine(
    `${longHistory}, ${FAR_MS} ms away`,
    await timeToFirstLine(screen, { prepare, farMs: FAR_MS }),
  )

  for (const findings of [FEW_FINDINGS, MANY_FINDINGS]) {
    await addEarlierRun(id, stage, findings)
    const { perSecond, longest } = await measurePushes(screen)
    reportFigure(`pushes a second, ${CHECKS * findings} findings`, {
      value: perSecond,
      shown: perSecond.toFixed(1),
      goal: GOALS.perSecond,
    })
    reportFigure('the longest of them', {
      value: longest,
      shown: `${longest.toFixed(0)} characters`,
      goal: GOALS.push,
    })
  }
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
