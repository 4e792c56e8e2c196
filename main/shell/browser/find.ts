// Which program opens the window: any installed browser of the Chromium family.

import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

const LINUX = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
]
const MACOS = ['Google Chrome', 'Chromium', 'Microsoft Edge']
const WINDOWS = ['Google\\Chrome\\Application\\chrome.exe', 'Chromium\\Application\\chrome.exe']
const EDGE = 'Microsoft\\Edge\\Application\\msedge.exe'

type Environment = Record<string, string | undefined>

/** The places where a browser may be, the best first. */
export function browserPlaces(platform: string, env: Environment): string[] {
  if (platform === 'win32') {
    const roots = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].map(name => env[name]).filter(isSet)
    return [...WINDOWS, EDGE].flatMap(program => roots.map(root => win32.join(root, program)))
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', env.HOME && posix.join(env.HOME, 'Applications')].filter(isSet)
    return MACOS.flatMap(name => roots.map(root => posix.join(root, `${name}.app/Contents/MacOS/${name}`)))
  }
  const folders = (env.PATH ?? '').split(':').filter(folder => folder && folder !== '/snap/bin')
  // A browser from a snap can't write to hidden folders of the home folder, and the profile is in one.
  return [
    ...LINUX.flatMap(name => folders.map(folder => posix.join(folder, name))),
    ...LINUX.map(name => posix.join('/snap/bin', name)),
  ]
}

const isSet = (value: string | undefined): value is string => Boolean(value)

/** The browser's program. A setting that names none fails here, and isn't passed over in silence. */
export function findBrowser(setting: string | null): string {
  if (setting) {
    if (isProgram(setting)) return setting
    throw new Error(`The browser that is set, ${setting}, is not a program on this computer.`)
  }
  const found = browserPlaces(process.platform, process.env).find(isProgram)
  if (found) return found
  throw new Error('No browser was found. Install Google Chrome, Chromium or Microsoft Edge and start again.')
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
