// How the browser is started: its switches, and a profile folder that no other running browser holds.

import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

export interface BrowserCommand {
  program: string
  profile: string
  /** The page that the window shows first. */
  page: string
  width: number
  height: number
  /** Nothing appears on a screen. */
  headless: boolean
  debugPort: number | null
  root: boolean
}

/** What every start needs, the one that only hands a new window to the running browser too. */
const COMMON = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  // The window's frame, and what it shows before any page, are dark as the screens are.
  '--force-dark-mode',
  '--disable-component-update',
  // The second: no process kept ready for a page that never comes. The window is there sooner without it.
  '--disable-features=Translate,SpareRendererForSitePerProcess',
  // The message sound and the celebration start without a click.
  '--autoplay-policy=no-user-gesture-required',
  // The browser leaves the user's key store alone.
  '--password-store=basic',
  '--use-mock-keychain',
  // Started by an administrator, the browser on Windows would start itself anew without their rights, and without us.
  '--do-not-de-elevate',
]

export function windowArguments({ profile, page, width, height, root }: BrowserCommand): string[] {
  return [
    ...COMMON,
    // The browser refuses to run as root otherwise, and then warns of it in every window.
    ...(root ? ['--no-sandbox', '--test-type'] : []),
    `--user-data-dir=${profile}`,
    `--window-size=${width},${height}`,
    `--app=${page}`,
  ]
}

export function browserArguments(command: BrowserCommand): string[] {
  return [
    '--remote-debugging-pipe=cbor',
    ...(command.debugPort === null ? [] : [`--remote-debugging-port=${command.debugPort}`]),
    ...(command.headless
      ? ['--headless=new', '--disable-renderer-backgrounding', '--disable-backgrounding-occluded-windows']
      : []),
    ...windowArguments(command),
  ]
}

/** A browser from a snap may write to no hidden folder of the home folder, and to nothing outside: it has a place of its own. */
export function profileFolder(userData: string, program: string, home = homedir()): string {
  const snap = process.platform === 'linux' && snapOf(program)
  if (!snap) return join(userData, 'browser')
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 16)
  return join(home, 'snap', snap, 'common', `plovin-arbenza-${name}`)
}

const LONGEST_SCRIPT = 10_000

/** The snap's name. Ubuntu's packages of browsers are scripts that start the snap. */
function snapOf(program: string): string | null {
  const named = (text: string) => /\/snap\/bin\/([\w-]+)/.exec(text)?.[1] ?? null
  try {
    const isScript = statSync(program).size < LONGEST_SCRIPT
    return named(program) ?? (isScript ? named(readFileSync(program, 'latin1')) : null)
  } catch {
    return named(program)
  }
}

/** How long a browser may take to leave its profile after the application that it belonged to was killed. */
const LEAVING_MS = 3000

/**
 * A profile folder that is free: usually always the same one, since the pages' own storage is in it. Where another
 * instance of the application works on the same user data, this one gets a folder of its own.
 */
export async function freeProfile(userData: string, program: string): Promise<string> {
  const usual = profileFolder(userData, program)
  for (const end = Date.now() + LEAVING_MS; await isInUse(usual); await sleep(50)) {
    if (Date.now() > end) {
      let number = 2
      while (await isInUse(`${usual}-${number}`)) number++
      return prepare(`${usual}-${number}`)
    }
  }
  return prepare(usual)
}

function isInUse(profile: string): Promise<boolean> {
  if (process.platform === 'win32') return Promise.resolve(isLockedFile(join(profile, 'lockfile')))
  return new Promise(resolve => {
    // The link leads to a socket that only a living browser answers on.
    const socket = connect(realPath(join(profile, 'SingletonSocket')))
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
    socket.once('connect', () => socket.destroy())
  })
}

function realPath(link: string): string {
  try {
    return realpathSync(link)
  } catch {
    return link
  }
}

/** Windows lets nobody open the file while a browser holds it. */
function isLockedFile(path: string): boolean {
  if (!existsSync(path)) return false
  try {
    closeSync(openSync(path, 'r+'))
    return false
  } catch {
    return true
  }
}

interface BrowserSettings {
  profile?: object
  autofill?: { profile_enabled?: boolean }
}

/** The browser would keep passwords, and the text of every other field in the clear: also a password that is being shown. */
const keepingNothing = (settings: BrowserSettings) => ({
  ...settings,
  credentials_enable_service: false,
  profile: { ...settings.profile, password_manager_enabled: false },
  autofill: { ...settings.autofill, profile_enabled: false, credit_card_enabled: false },
})

function prepare(profile: string): string {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  const settings = readSettings(file)
  if (settings.autofill?.profile_enabled !== false) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // Here it has kept what was typed in earlier versions.
    for (const name of ['Web Data', 'Web Data-journal']) rmSync(join(folder, name), { force: true })
    writeFileSync(file, JSON.stringify(keepingNothing(settings)))
  }
  // Left over from the last time, it would send a test to a port that is closed.
  rmSync(join(profile, 'DevToolsActivePort'), { force: true })
  return profile
}

/** Empty where there are none, and where the browser would begin anew since they are damaged. */
function readSettings(file: string): BrowserSettings {
  try {
    return Object(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}
