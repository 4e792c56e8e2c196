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
const MOMENT_MS = 5000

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
  /** As the system opens a link: with the program that the status file names. */
  open(link: string): Promise<number | null>
  /** The window of whatever has taken this application's place. */
  successor(): Promise<Page>
  /** The application's window in another browser, when the first one has died. */
  reopened(): Promise<Page>
  /** As the user quits; gives the exit code, and fails when something is still running afterwards. */
  quit(): Promise<number | null>
  /** As the power goes. */
  kill(): Promise<void>
}

export interface ApplicationOptions {
  /** What an earlier application of the same test used. */
  world?: World
  env?: Record<string, string>
  /** What is started in place of the checkout. */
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

/** `models`: where the operator's AI models answer. `team`: the services are a team's server, where accounts are made first. */
export async function openWorld(models?: string, team = false): Promise<World> {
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

/** Another person's, on the same services. */
export const anotherComputer = (world: World): World => ({ ...world, folder: newComputer() })

function newComputer(): string {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'))
  for (const name of ['data', 'apps', 'ecosystem', 'home']) mkdirSync(join(folder, name))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 }))
  return folder
}

export const PASSWORD = 'correct horse battery'

export async function signIn(page: Page, email: string, workspace?: string): Promise<void> {
  await signInToWelcome(page, email, workspace)
  await skipWelcome(page)
}

/** Creates the workspace when one is named. */
export async function signInToWelcome(page: Page, email: string, workspace?: string): Promise<void> {
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.keyboard.press('Enter')
  if (workspace) {
    await page.getByLabel('Workspace name').fill(workspace)
    await page.keyboard.press('Enter')
  }
}

/** The welcome is there only for who signs in here for the first time. */
export async function skipWelcome(page: Page): Promise<void> {
  const skip = page.getByRole('button', { name: 'Skip setup for now' })
  await skip
    .or(page.getByRole('link', { name: 'Projects' }))
    .first()
    .waitFor()
  if (await skip.isVisible()) await skip.click()
}

/** Only the first to sign in makes their own. */
export async function addAccountFor(email: string, { folder }: World): Promise<void> {
  const db = await openDatabase(join(folder, 'services', 'data.db'))
  await addAccount(db, email, await hashPassword(PASSWORD, 2), new Date())
  await db.destroy()
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const world = options.world ?? (await openWorld())
  const port = await freePort()
  const env = {
    ...process.env,
    ...environment(world.folder, world.services.addresses, world.doubles, port),
    ...options.env,
  }
  const [program, ...args] = options.terminal
    ? ['script', '--quiet', '--return', '--command', 'npm start', '/dev/null']
    : options.program
      ? [options.program]
      : [process.execPath, join(root, 'scripts', 'start.mjs')]
  const child = spawn(program!, args, { cwd: root, stdio: 'pipe', env })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => (output += chunk))
  const ended = new Promise<number | null>(resolve => child.on('exit', resolve))
  onTestFinished(async () => {
    if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
    await ended
    // The browser of an application that was killed goes on writing for a moment, into the folder that goes next.
    const until = Date.now() + MOMENT_MS
    while (processesOf(world.folder).length && Date.now() < until) await sleep(50)
  })

  const browser = await connect(
    port,
    () => child.exitCode,
    () => output,
  )
  const page = await firstPage(browser)
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    const picture = join(root, 'test-results', `${task.name.replace(/\W+/g, '-')}.png`)
    await page.screenshot({ path: picture, timeout: 5000 }).catch(() => {})
  })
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
      // The browser of the one before may still answer for a moment.
      for (const until = Date.now() + PATIENCE_MS; ; await sleep(100)) {
        try {
          return await firstPage(
            await connect(
              port,
              () => null,
              () => output,
            ),
          )
        } catch (error) {
          if (Date.now() > until) throw error
        }
      }
    },
    async reopened() {
      return firstPage(
        await connect(
          port,
          () => child.exitCode,
          () => output,
        ),
      )
    },
    open(link) {
      const status = readFileSync(join(world.folder, 'ecosystem', 'apps', 'arbenza.json'), 'utf8')
      const opener = spawn(JSON.parse(status).executable, [link], { stdio: 'ignore', env })
      return new Promise((resolve, reject) => opener.on('exit', resolve).on('error', reject))
    },
    async quit() {
      child.kill('SIGTERM')
      const code = await Promise.race([ended, sleep(PATIENCE_MS, 'late' as const)])
      if (code === 'late') {
        throw new Error(`The application did not quit. It says:\n${await saidBy(page)}\n${output}`)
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

/** In all windows: what an application waits for is said in one of its own. */
async function saidBy(page: Page): Promise<string> {
  const windows = page.context().pages()
  const texts = windows.map(window => window.locator('body').innerText({ timeout: 5000 }))
  return (await Promise.allSettled(texts))
    .map(text => ('value' in text ? text.value : text.reason))
    .join('\n—\n')
}

/** Everything that still runs for a folder: the application, its browser, its tools. */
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
