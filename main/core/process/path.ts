// Reads and writes the PATH of an environment, by the rules of each system.

import { homedir } from 'node:os'
import { dirname, posix, win32 } from 'node:path'
import { config } from '../config'
import { type Env, type Family, OS } from '../platform'

export const delimiter = (family: Family): string => (family === 'windows' ? ';' : ':')

/** Windows itself writes "Path", and an environment may hold several spellings. */
export const pathKeys = (env: Env, family: Family): string[] =>
  family === 'windows' ? Object.keys(env).filter(key => key.toUpperCase() === 'PATH') : ['PATH']

export const pathValue = (env: Env, family: Family): string | undefined =>
  pathKeys(env, family)
    .map(key => env[key])
    .find(Boolean)

export function withPath(env: Env, value: string, family: Family): Env {
  const others = { ...env }
  for (const key of pathKeys(env, family)) delete others[key]
  return { ...others, PATH: value }
}

export function pathDirs(env: Env, family: Family): string[] {
  const dirs = (pathValue(env, family) ?? '').split(delimiter(family))
  const plain = family === 'windows' ? dirs.map(dir => dir.trim().replace(/^"(.*)"$/, '$1')) : dirs
  return plain.filter(Boolean)
}

export const joinPath = (dirs: string[], family: Family): string =>
  [...new Set(dirs.filter(Boolean))].join(delimiter(family))

/** Folders in which tools often are, although only the PATH of the login shell names them. */
export function fallbackBinDirs(family: Family, home: string, env: Env): string[] {
  if (family === 'windows') {
    return [
      win32.join(home, '.local\\bin'),
      win32.join(env.APPDATA || win32.join(home, 'AppData\\Roaming'), 'npm'),
      win32.join(env.ProgramFiles || 'C:\\Program Files', 'nodejs'),
    ]
  }
  const local = posix.join(home, '.local/bin')
  return family === 'mac'
    ? [local, '/opt/homebrew/bin', '/usr/local/bin']
    : [local, '/usr/local/bin', '/home/linuxbrew/.linuxbrew/bin']
}

/** Last comes the folder of the Node.js that runs this process, since npm lies beside it: not everybody has their own. */
const FALLBACK_BIN_DIRS = [...fallbackBinDirs(OS.family, homedir(), process.env), dirname(process.execPath)]

/** The folders to search beside those on the PATH. None when tools get this process's own environment: its PATH decides. */
export const fallbackDirs = (): string[] => (config().inheritShellEnv ? [] : FALLBACK_BIN_DIRS)
