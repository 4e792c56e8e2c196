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
  /** For tests, which drive the screens through it. Null: no port is open. */
  debugPort: number | null
  /** The application runs as the user root. */
  root: boolean
}

/** Every start needs these, also the one that only hands a new window to the running browser. */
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
  // Without `SpareRenderer…`, no process is kept ready for a page that never comes, and the window is there sooner.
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

/**
 * A browser from a snap may write to no hidden folder of the home folder, and to nothing outside: it has a place of its own.
 */
export function profileFolder(userData: string, program: string, home = homedir()): string {
  const snap = process.platform === 'linux' && snapOf(program)
  if (!snap) return join(userData, 'browser')
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 16)
  return join(home, 'snap', snap, 'common', `plovin-arbenza-${name}`)
}

/** In bytes. A program that is smaller is a script. */
const LONGEST_SCRIPT = 10_000

/**
 * The name of the snap that the program belongs to, or null when it comes from none. Ubuntu's packages of browsers are
 * scripts that start a snap, and name it in their text.
 */
function snapOf(program: string): string | null {
  const snapIn = (text: string) => /\/snap\/bin\/([\w-]+)/.exec(text)?.[1] ?? null
  try {
    const isScript = statSync(program).size < LONGEST_SCRIPT
    return snapIn(program) ?? (isScript ? snapIn(readFileSync(program, 'latin1')) : null)
  } catch {
    return snapIn(program)
  }
}

/** How long a browser may take to leave its profile after the application that it belonged to was killed. */
const LEAVING_MS = 3000

/**
 * A profile folder that is free: usually always the same one, since the pages' own storage is in it. Where another
 * instance of the application works on the same user data, this one gets a folder of its own.
 */
export async function freeProfile(userData: string, program: string): Promise<string> {
  const usualFolder = profileFolder(userData, program)
  const deadline = Date.now() + LEAVING_MS
  while (await isInUse(usualFolder)) {
    if (Date.now() > deadline) {
      let number = 2
      while (await isInUse(`${usualFolder}-${number}`)) number++
      return prepareProfile(`${usualFolder}-${number}`)
    }
    await sleep(50)
  }
  return prepareProfile(usualFolder)
}

function isInUse(profile: string): Promise<boolean> {
  if (process.platform === 'win32') return Promise.resolve(isLockedFile(join(profile, 'lockfile')))
  return new Promise(resolve => {
    // The link leads to a socket that only a living browser answers on.
    const socket = connect(realPath(join(profile, 'SingletonSocket')))
    socket.once('error', () => resolve(false))
    socket.once('connect', () => {
      resolve(true)
      socket.destroy()
    })
  })
}

/** Where the link leads; the link itself where it leads nowhere. */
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
const withoutMemory = (settings: BrowserSettings) => ({
  ...settings,
  credentials_enable_service: false,
  profile: { ...settings.profile, password_manager_enabled: false },
  autofill: { ...settings.autofill, profile_enabled: false, credit_card_enabled: false },
})

/** Makes the folder ready for the browser's start, and gives it back. */
function prepareProfile(profile: string): string {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  const settings = readSettings(file)
  if (settings.autofill?.profile_enabled !== false) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(file, JSON.stringify(withoutMemory(settings)))
  }
  // Left over from an earlier start, this file would send a test to a port that is closed.
  rmSync(join(profile, 'DevToolsActivePort'), { force: true })
  return profile
}

/** Empty where there are none yet, and where they are damaged: the browser would begin anew then, too. */
function readSettings(file: string): BrowserSettings {
  try {
    return Object(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}
