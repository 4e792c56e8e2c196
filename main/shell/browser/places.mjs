// Where installed browsers of the Chromium family are. Plain JavaScript: the start looks there before anything is built.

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

/** The best first.
 * @type {(platform: string, env: Record<string, string | undefined>) => string[]} */
export function browserPlaces(platform, env) {
  if (platform === 'win32') {
    const roots = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].map(name => env[name]).filter(Boolean)
    return [...WINDOWS, EDGE].flatMap(program => roots.map(root => win32.join(root, program)))
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', env.HOME && posix.join(env.HOME, 'Applications')].filter(Boolean)
    return MACOS.flatMap(name => roots.map(root => posix.join(root, `${name}.app/Contents/MacOS/${name}`)))
  }
  const folders = (env.PATH ?? '').split(':').filter(folder => folder && folder !== '/snap/bin')
  // A browser from a snap is kept from much of the computer, and starts later.
  return [
    ...LINUX.flatMap(name => folders.map(folder => posix.join(folder, name))),
    ...LINUX.map(name => posix.join('/snap/bin', name)),
  ]
}

/** @type {(path: string) => boolean} */
export function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
