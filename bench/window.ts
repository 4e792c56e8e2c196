// What the open window costs the computer: the processor time of the browser and of the main process while an agent works
// on a stage, seen and hidden, and while nothing runs. `node bench/run.mjs window`

import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { WebSocket } from 'ws'
import { ensureBuild } from '../scripts/prepare.mjs'
import { serverProcess } from '../services/for-tests/process'
import { programDoubles } from '../test/doubles/programs'
import { startWebDoubles } from '../test/doubles/web'
import { connect, environment, firstPage, freePort } from '../test/journeys/launch'

/** How long each state is measured. */
const SECONDS = Number(process.argv[3]) || 15
/** Comes before each measurement: what a state costs at its beginning isn't what it costs all night. */
const SETTLE_MS = 5000
/** After so long without any input, the window takes it easy. */
const AWAY_MS = 65_000
/** In hundredths of one core, the browser and the main process together. */
const GOALS = { seen: 20, away: 5, hidden: 3 }
/** Linux counts processor time in hundredths of a second. */
const TICKS_A_SECOND = 100

const root = join(import.meta.dirname, '..')
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
for (const name of ['data', 'apps', 'ecosystem', 'home', 'services']) mkdirSync(join(folder, name))

interface Process {
  pid: number
  parent: number
  command: string
  /** The processor time so far, in hundredths of a second. */
  ticks: number
}

/** All that run on this computer. */
function listProcesses(): Process[] {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .flatMap(pid => {
      try {
        const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
        const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
        const ticks = Number(fields[11]) + Number(fields[12])
        return [{ pid: Number(pid), parent: Number(fields[1]), command, ticks }]
      } catch {
        // It has ended meanwhile.
        return []
      }
    })
}

/** The part that a process has in the window; null for agents and other programs. */
function partOf({ pid, command }: Process, main: number): string | null {
  if (pid === main) return 'main'
  if (!command.includes('--type=')) return command.includes('--remote-debugging-pipe') ? 'browser' : null
  const type = /--type=(\S+)/.exec(command)![1]!
  return { renderer: 'page', 'gpu-process': 'drawing' }[type] ?? 'browser'
}

/** The main process with all that it has started, directly or not. */
function listOwnProcesses(main: number): Process[] {
  const all = listProcesses()
  const ownPids = new Set([main])
  // A parent may come later in the list than its children, so it is gone through until nothing is added any more.
  for (let previousSize = 0; previousSize !== ownPids.size; ) {
    previousSize = ownPids.size
    for (const { pid, parent } of all) {
      if (ownPids.has(parent)) ownPids.add(pid)
    }
  }
  return all.filter(({ pid }) => ownPids.has(pid))
}

/** What each part of the application costs from now on, in hundredths of a core. */
async function measureLoad(main: number): Promise<Record<string, number>> {
  const ticksBefore = new Map(listOwnProcesses(main).map(({ pid, ticks }) => [pid, ticks]))
  const servicesBefore = await services.busyMs()
  const start = performance.now()
  await sleep(SECONDS * 1000)
  const seconds = (performance.now() - start) / 1000
  const spent: Record<string, number> = {
    services: ((await services.busyMs()) - servicesBefore) / seconds / 10,
    main: 0,
    browser: 0,
    page: 0,
    drawing: 0,
  }
  for (const each of listOwnProcesses(main)) {
    const part = partOf(each, main)
    const ticks = each.ticks - (ticksBefore.get(each.pid) ?? 0)
    if (part) spent[part]! += (ticks / TICKS_A_SECOND / seconds) * 100
  }
  return spent
}

async function signIn(page: Page): Promise<void> {
  await page.getByLabel('Email').fill('ines@halden.example')
  await page.getByLabel('Password', { exact: true }).fill('correct horse battery')
  await page.keyboard.press('Enter')
  await page.getByLabel('Workspace name').fill('Halden Works')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Skip setup for now' }).click()
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()
}

/** Creates a project and starts its first stage, whose agent says something every three seconds. */
async function beginStage(page: Page): Promise<void> {
  const remote = join(folder, 'shop.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])
  const error = await page.evaluate(async repositoryUrl => {
    const { integrations, pipeline, stage01 } = window.plovin!
    await integrations.testConnection('claude_code')
    const project = await pipeline.createProject({
      name: 'Shop',
      premise: 'Sell tickets at the door',
      source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl },
    })
    const started = project.ok ? await stage01.start(project.data.id) : project
    return started.ok ? null : started.error.message
  }, pathToFileURL(remote).href)
  if (error) throw new Error(error)
  await page.reload()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByText('Premise').first().waitFor()
}

/**
 * Brings the window back, or minimizes it. Playwright keeps every page that it is connected to in sight, so this talks to the
 * browser without it.
 */
async function show(windowState: 'normal' | 'minimized'): Promise<void> {
  const [{ webSocketDebuggerUrl }] = await (await fetch(`http://127.0.0.1:${port}/json`)).json()
  const socket = new WebSocket(webSocketDebuggerUrl)
  await once(socket, 'open')
  const ask = async (method: string, params = {}) => {
    socket.send(JSON.stringify({ id: 1, method, params }))
    return JSON.parse(String((await once(socket, 'message'))[0])).result
  }
  const { windowId } = await ask('Browser.getWindowForTarget')
  await ask('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  await sleep(500)
  const { result } = await ask('Runtime.evaluate', { expression: 'document.visibilityState' })
  if (result.value !== (windowState === 'normal' ? 'visible' : 'hidden')) {
    throw new Error(`The window is ${result.value}.`)
  }
  socket.close()
}

ensureBuild()
const programs = programDoubles(join(folder, 'programs'), ['claude'])
execFileSync(process.execPath, [join(root, 'vask/bin/vask.js'), 'install', '--quiet'], { env: programs.env })
programs.planTurn(
  /vask:start/,
  Array.from({ length: 2000 }, (_, at) => [
    { say: `I have looked at part ${at} of the premise.` },
    { wait: 3000 },
  ]).flat(),
)
const services = await serverProcess(join(folder, 'services'))
const doubles = await startWebDoubles(join(folder, 'doubles.log'))
const port = await freePort()
const application = spawn(process.execPath, [join(root, 'scripts/start.mjs')], {
  cwd: root,
  stdio: ['ignore', 'ignore', 'inherit'],
  env: {
    ...process.env,
    ...environment(folder, services.addresses, doubles, port),
    ...programs.env,
    PATH: `${programs.env.PATH}:${process.env.PATH}`,
  },
})
const ended = new Promise(resolve => application.once('exit', resolve))

/** Does something in the window, and leaves it to itself. */
async function inWindow(work: (page: Page) => Promise<unknown>): Promise<void> {
  const browser = await connect(
    port,
    () => application.exitCode,
    () => '',
  )
  await work(await firstPage(browser))
  await browser.close()
}

async function measure(what: string, path: string, state: keyof typeof GOALS = 'seen'): Promise<void> {
  await inWindow(page => page.goto(`${page.url().split('#')[0]}#${path}`))
  await show(state === 'hidden' ? 'minimized' : 'normal')
  await sleep(state === 'away' ? AWAY_MS : SETTLE_MS)
  const spent = await measureLoad(application.pid!)
  await show('normal')
  const sum = Object.values(spent).reduce((a, b) => a + b, 0)
  const goal = GOALS[state]
  const parts = Object.entries(spent).map(([part, value]) => `${part} ${value.toFixed(1)}`)
  console.log(
    `${sum <= goal ? 'ok  ' : 'SLOW'} ${what}: ${sum.toFixed(1)} % of a core (${parts.join(', ')}; goal ${goal})`,
  )
  if (sum > goal) process.exitCode = 1
}

try {
  await inWindow(signIn)
  await measure('nothing runs', '/projects')
  await measure('nothing runs, hidden', '/projects', 'hidden')
  await inWindow(beginStage)
  await measure('an agent works, its stage is open', '/pipeline/stage/1')
  await measure('an agent works, its pipeline is open', '/pipeline')
  await measure('an agent works, the projects are open', '/projects')
  await measure('an agent works, nobody is there', '/pipeline/stage/1', 'away')
  await measure('an agent works, hidden', '/pipeline/stage/1', 'hidden')
} finally {
  application.kill('SIGKILL')
  await Promise.all([ended, services.kill(), doubles.close()])
  // The browser and the agent are left: all that have this measurement's folder in their command.
  for (const { pid, command } of listProcesses()) {
    if (pid !== process.pid && command.includes(folder)) process.kill(pid, 'SIGKILL')
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
