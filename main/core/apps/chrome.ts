// Where Google Chrome is, for the pipeline's tests of products. The window may be shown by another browser.

import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { type Family, type Machine, thisMachine } from '../platform'
import { unique, windowsDirs } from './locations'

export interface Chrome {
  /** What the system opens: on macOS the bundle, elsewhere the executable itself. */
  app: string
  /** The executable. */
  bin: string
}

export function chromeCandidates(machine: Machine): Chrome[] {
  const executables = (paths: string[]) => unique(paths).map(path => ({ app: path, bin: path }))
  const candidates: Record<Family, () => Chrome[]> = {
    mac: () => {
      const app = '/Applications/Google Chrome.app'
      return [{ app, bin: `${app}/Contents/MacOS/Google Chrome` }]
    },
    windows: () => {
      const { localAppData, programFiles, programFilesX86 } = windowsDirs(machine)
      const roots = [localAppData, programFiles, programFilesX86]
      return executables(roots.map(root => win32.join(root, 'Google\\Chrome\\Application\\chrome.exe')))
    },
    linux: () => {
      const dirs = (machine.env.PATH ?? '').split(':').filter(dir => dir.startsWith('/'))
      const names = ['google-chrome', 'google-chrome-stable']
      return executables([
        '/opt/google/chrome/chrome',
        ...dirs.flatMap(dir => names.map(name => posix.join(dir, name))),
      ])
    },
  }
  return candidates[machine.family]()
}

export const findChrome = (machine: Machine = thisMachine()): Chrome | null =>
  chromeCandidates(machine).find(({ bin }) => existsSync(bin)) ?? null

/** The newest of the folders that are named after a version, as "131.0.6778.86". Null: there is none. */
export function newestVersionDir(names: readonly string[]): string | null {
  const versions = names.filter(name => /^\d+(?:\.\d+){3}$/.test(name))
  return versions.sort((a, b) => a.localeCompare(b, 'en', { numeric: true })).at(-1) ?? null
}
