// Starts the real application as a user would, in test mode: its own folder, its own services, doubles for everything
// outside this machine. What it leaves behind is looked for at the end.

import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, onTestFinished } from 'vitest'
import { type Services, startServices } from '../../services'
import { addAccount } from '../../services/accounts/links'
import { hashPassword } from '../../services/accounts/passwords'
import { openDatabase } from '../../services/storage/database'
import { startWebDoubles, type WebDoubles } from '../doubles/web'
import { PATIENCE_MS } from '../patience.mjs'
import { connect, environment, firstPage, freePort } from './launch'

const root = join(import.meta.dirname, '..', '..')

/** How long a browser may take to notice that its application was killed. */
const BROWSER_ENDS_MS = 5000

export interface Application {
  page: Page
  /** The user-data folder; a later start with the same folder goes on where this one ended. */
  folder: string
  services: Services
  /** All that the process has printed. */
  output(): string
  /** What the diagnostics log holds. */
  log(): Record<string, unknown>[]
  process: ChildProcess
  /** Opens a link as the system does, with the program that the status file names, and gives that program's exit code. */
  open(link: string): Promise<number | null>
  /** The window of the application that has taken this one's place, as after an update. */
  successor(): Promise<Page>
  /** The application's window in another browser, when the first one has died. */
  reopened(): Promise<Page>
  /** As the user quits; gives the exit code, and fails when something is still running afterwards. */
  quit(): Promise<number | null>
  /** Ends the process at once, as a power cut does. Its browser and its tools may go on for a moment. */
  kill(): Promise<void>
}

export interface ApplicationOptions {
  /** Left out, the application gets a new one. */
  world?: World
  /** Besides the variables that each application gets. */
  env?: Record<string, string>
  /** An installed application, which is started in place of the checkout. */
  program?: string
  /** Started by `npm start` in a terminal, which then is `process`: what is written to it is typed. */
  terminal?: boolean
}

/** What is there whether the application runs or not: the folder, the services, the doubles. */
export interface World {
  folder: string
  services: Services
  doubles: WebDoubles
}

interface WorldOptions {
  /** Where the AI models of the services' operator answer. */
  models?: string
  /** The services are a team's server, on which nobody can create an account by themselves. */
  team?: boolean
}

export async function openWorld({ models, team = false }: WorldOptions = {}): Promise<World> {
  const folder = newComputer()
  const services = await startServices({
    folder: join(folder, 'services'),
    models: models ? { address: models, key: '' } : null,
    ...(team && { team: { host: '127.0.0.1', port: 0 } }),
  })

  const doubles = await startWebDoubles(join(folder, 'doubles.log'))
  onTestFinished(async () => {
    await services.close()
    await doubles.close()
  })
  return { folder, services, doubles }
}

/** Another person's computer, or the same person's second one, with the same services. */
export const anotherComputer = (world: World): World => ({ ...world, folder: newComputer() })

function newComputer(): string {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'))
  for (const name of ['data', 'apps', 'ecosystem', 'home']) mkdirSync(join(folder, name))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 }))
  return folder
}

export const PASSWORD = 'correct horse battery'

/** Signs in and leaves the welcome out: afterwards the list of projects is there. */
export async function signIn(page: Page, email: string, workspace?: string): Promise<void> {
  await signInToWelcome(page, email, workspace)
  await skipWelcome(page)
}

/** `workspace` is the name of a new one. It is left out for somebody who was invited. */
export async function signInToWelcome(page: Page, email: string, workspace?: string): Promise<void> {
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.keyboard.press('Enter')
  if (workspace) {
    await page.getByLabel('Workspace name').fill(workspace)
    await page.keyboard.press('Enter')
  }
}

/** The welcome is there only for somebody who signs in on this computer for the first time. */
export async function skipWelcome(page: Page): Promise<void> {
  const skip = page.getByRole('button', { name: 'Skip setup for now' })
  await skip
    .or(page.getByRole('link', { name: 'Projects' }))
    .first()
    .waitFor()
  if (await skip.isVisible()) await skip.click()
}

/** The first person creates their own account by signing in; everybody else needs one before. */
export async function addAccountFor(email: string, { folder }: World): Promise<void> {
  const db = await openDatabase(join(folder, 'services', 'data.db'))
  await addAccount(db, email, await hashPassword(PASSWORD, 2), new Date())
  await db.destroy()
}

/** The program that starts the application, and its arguments. */
function commandOf({ program, terminal }: ApplicationOptions): [program: string, ...args: string[]] {
  // `script` gives a command a terminal.
  if (terminal) return ['script', '--quiet', '--return', '--command', 'npm start', '/dev/null']
  if (program) return [program]
  return [process.execPath, join(root, 'scripts', 'start.mjs')]
}

/** When the test fails, a picture of the page is left in `test-results/`. */
function takePictureOfFailure(page: Page): void {
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    const path = join(root, 'test-results', `${task.name.replace(/\W+/g, '-')}.png`)
    await page.screenshot({ path, timeout: 5000 }).catch(() => {})
  })
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const world = options.world ?? (await openWorld())
  const port = await freePort()
  const env = {
    ...process.env,
    ...environment(world.folder, world.services.addresses, world.doubles, port),
    ...options.env,
  }
  const [program, ...args] = commandOf(options)

  const child = spawn(program, args, { cwd: root, stdio: 'pipe', env })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => (output += chunk))

  const ended = new Promise<number | null>(resolve => child.on('exit', resolve))
  onTestFinished(async () => {
    if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
    await ended
    // The browser of an application that was killed goes on writing for a moment, into the folder that is removed next.
    const until = Date.now() + BROWSER_ENDS_MS
    while (processesOf(world.folder).length && Date.now() < until) await sleep(50)
  })

  /** Waits no longer than the process runs, unless another one takes its place. */
  const openPage = async (exitCode = () => child.exitCode) =>
    firstPage(await connect(port, exitCode, () => output))
  const page = await openPage()
  takePictureOfFailure(page)

  return {
    page,
    folder: world.folder,
    services: world.services,
    output: () => output,
    log: () =>
      readFileSync(join(world.folder, 'data', 'logs', 'client.jsonl'), 'utf8')
        .split('\n')
        .filter(Boolean)
        .map(line => JSON.parse(line)),
    process: child,
    async successor() {
      await ended
      const until = Date.now() + PATIENCE_MS
      for (;;) {
        try {
          return await openPage(() => null)
        } catch (error) {
          // The window may have been one of the previous application, whose browser was about to end.
          if (Date.now() > until) throw error
        }
        await sleep(100)
      }
    },
    reopened: () => openPage(),
    open(link) {
      const status = readFileSync(join(world.folder, 'ecosystem', 'apps', 'arbenza.json'), 'utf8')
      const opener = spawn(JSON.parse(status).executable, [link], { stdio: 'ignore', env })
      return new Promise((resolve, reject) => opener.on('exit', resolve).on('error', reject))
    },
    async quit() {
      child.kill('SIGTERM')

      const code = await Promise.race([ended, sleep(PATIENCE_MS, 'late' as const)])
      if (code === 'late') {
        throw new Error(`The application did not quit. It says:\n${await textOfWindows(page)}\n${output}`)
      }
      await expect.poll(() => processesOf(world.folder)).toEqual([])
      return code
    },
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
  }
}

/** The text of all windows: a question that an application waits for has one of its own. */
async function textOfWindows(page: Page): Promise<string> {
  const windows = page.context().pages()
  const texts = windows.map(window => window.locator('body').innerText({ timeout: 5000 }))
  return (await Promise.allSettled(texts))
    .map(text => ('value' in text ? text.value : text.reason))
    .join('\n—\n')
}

/** All processes that have the folder in their command line, as `4711 node …`: the application, its browser, its tools. */
export function processesOf(folder: string): string[] {
  if (process.platform !== 'linux') return []

  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap(pid => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
        return command.includes(folder) ? [`${pid} ${command}`] : []
      } catch {
        return []
      }
    })
}
