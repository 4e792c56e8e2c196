// Finds an executable by its name, as a shell would.

import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import { type Env, type Family, OS } from '../platform'
import { fallbackDirs, pathDirs } from './path'

/**
 * The extensions of files that Windows can start. Which of them are tried, and in which order, is in the user's PATHEXT. When that has
 * none of them, all are tried in this order.
 */
const RUNNABLE = ['.exe', '.cmd', '.bat', '.com']

/** The names that the file of a program may have: on Windows, with each of the extensions, unless it has one already. */
export function executableNames(name: string, family: Family, env: Env): string[] {
  if (family !== 'windows' || RUNNABLE.includes(extname(name).toLowerCase())) return [name]
  const extensions = (env.PATHEXT || env.PathExt || '.COM;.EXE;.BAT;.CMD')
    .split(';')
    .map(extension => extension.trim().toLowerCase())
    .filter(extension => RUNNABLE.includes(extension))
  return (extensions.length ? extensions : RUNNABLE).map(extension => name + extension)
}

export const searchDirs = (env: Env): string[] => [
  ...new Set([...pathDirs(env, OS.family), ...fallbackDirs()]),
]

export function searchFiles(name: string, env: Env): string[] {
  const names = executableNames(name, OS.family, env)
  return searchDirs(env).flatMap(dir => names.map(file => resolve(dir, file)))
}

export async function isExecutable(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  } catch {
    return false
  }
}

export async function which(name: string, env: Env): Promise<string | null> {
  for (const file of searchFiles(name, env)) {
    if (await isExecutable(file)) return file
  }
  return null
}
