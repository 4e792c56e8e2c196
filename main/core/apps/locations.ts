// Where the desktop applications and the browser that the pipeline works with are installed on each system.

import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import type { Config } from '../config'
import type { Family, Machine } from '../platform'

export interface DesktopApp {
  /** The bundle's name. */
  mac?: string
  /** Paths of the executable below a folder of installed programs. */
  windows: readonly string[]
  /** Names of what is installed: executables below /opt and in folders for programs, and entries of the desktop's menu. */
  linux?: { opt?: readonly string[]; bin?: readonly string[]; desktop?: readonly string[] }
  /** What the process is called while the application runs. */
  process: Readonly<Record<Family, string>>
}

/** The settings that say where the user's applications are. */
export type AppFolders = Pick<Config, 'appsDir' | 'systemApps'>

export const PEN: DesktopApp = {
  mac: 'Pen.app',
  windows: ['Pen\\Pen.exe'],
  linux: { opt: ['Pen/pen'] },
  process: { mac: 'Pen', windows: 'Pen.exe', linux: 'pen' },
}

export const FIGMA: DesktopApp = {
  mac: 'Figma.app',
  windows: ['Figma\\Figma.exe'],
  process: { mac: 'Figma', windows: 'Figma.exe', linux: 'figma' },
}

export const OBSIDIAN: DesktopApp = {
  mac: 'Obsidian.app',
  windows: ['Obsidian\\Obsidian.exe'],
  linux: {
    opt: ['Obsidian/obsidian'],
    bin: ['obsidian', 'md.obsidian.Obsidian'],
    desktop: ['obsidian.desktop', 'md.obsidian.Obsidian.desktop'],
  },
  process: { mac: 'Obsidian', windows: 'Obsidian.exe', linux: 'obsidian' },
}

export const OLLAMA: DesktopApp = {
  mac: 'Ollama.app',
  windows: ['Ollama\\ollama app.exe'],
  linux: { bin: ['ollama'] },
  process: { mac: 'Ollama', windows: 'ollama app.exe', linux: 'ollama' },
}

/** Where the application may be, most likely first. */
export function appCandidates(app: DesktopApp, machine: Machine, folders: AppFolders): string[] {
  const { family, home } = machine
  const { appsDir, systemApps } = folders
  const ifAllowed = (systemDirs: string[]) => (systemApps ? systemDirs : [])
  const candidates: Record<Family, () => string[]> = {
    mac: () => eachIn(family, [appsDir, ...ifAllowed([`${home}/Applications`])], app.mac ? [app.mac] : []),
    windows: () => eachIn(family, [appsDir, ...ifAllowed(windowsRoots(machine))], app.windows),
    linux: () => [
      ...eachIn(family, [appsDir], app.linux?.opt),
      ...eachIn(family, ifAllowed(linuxBinDirs(home)), app.linux?.bin),
      ...eachIn(family, ifAllowed(linuxDesktopDirs(home)), app.linux?.desktop),
    ],
  }
  return unique(candidates[family]())
}

/** Where an installed application keeps its own files. */
export const resourcesDir = (app: string, family: Family): string =>
  family === 'mac'
    ? posix.join(app, 'Contents/Resources')
    : pathRules(family).join(pathRules(family).dirname(app), 'resources')

/** "/C:/tools" becomes "C:\tools" on Windows. Other paths stay as they are. */
export const nativePath = (path: string, family: Family): string =>
  family === 'windows' && /^\/[a-z]:\//i.test(path) ? path.slice(1).replaceAll('/', '\\') : path

export function dockerDesktopPath(machine: Machine): string {
  const paths: Record<Family, string> = {
    mac: '/Applications/Docker.app',
    windows: win32.join(windowsDirs(machine).programFiles, 'Docker\\Docker\\Docker Desktop.exe'),
    linux: '/opt/docker-desktop',
  }
  return paths[machine.family]
}

export const orbStackPath = ({ family }: Machine): string | null =>
  family === 'mac' ? '/Applications/OrbStack.app' : null

export const firstExisting = (paths: readonly string[]): string | null =>
  paths.find(path => existsSync(path)) ?? null

export const windowsDirs = ({ env, home }: Machine) => ({
  programFiles: env.ProgramFiles || 'C:\\Program Files',
  programFilesX86: env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)',
  localAppData: env.LOCALAPPDATA || win32.join(home, 'AppData\\Local'),
  system32: win32.join(env.SystemRoot || 'C:\\Windows', 'System32'),
})

export const unique = <T>(items: readonly T[]): T[] => [...new Set(items)]

function windowsRoots(machine: Machine): string[] {
  const { programFiles, programFilesX86, localAppData } = windowsDirs(machine)
  return [programFiles, programFilesX86, win32.join(localAppData, 'Programs'), localAppData]
}

const linuxBinDirs = (home: string) => [
  '/usr/bin',
  '/usr/local/bin',
  '/snap/bin',
  '/var/lib/flatpak/exports/bin',
  `${home}/.local/share/flatpak/exports/bin`,
  `${home}/.local/bin`,
]

const linuxDesktopDirs = (home: string) => [
  `${home}/.local/share/applications`,
  '/usr/share/applications',
  `${home}/.local/share/flatpak/exports/share/applications`,
  '/var/lib/flatpak/exports/share/applications',
]

const pathRules = (family: Family) => (family === 'windows' ? win32 : posix)

/** Each of the names in each of the folders. */
const eachIn = (family: Family, dirs: readonly string[], names: readonly string[] = []): string[] =>
  dirs.flatMap(dir => names.map(name => pathRules(family).join(dir, name)))
