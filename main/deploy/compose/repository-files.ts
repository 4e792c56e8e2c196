// Which files of a compose model are the repository's, and which are this computer's own.

import { existsSync, realpathSync, statSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { OS } from '../../core/platform'
import { placeInside } from '../../git'
import type { ComposeModel, ServiceDefinition } from './model'

/** Compose may have followed a link to the repository. Null: the path leads elsewhere. Empty: all of it. */
export function pathInside(repo: string, path: string): string | null {
  for (const root of [resolve(repo), realpathSync(repo)]) {
    const inside = relative(root, path)
    if (inside.split(sep, 1)[0] !== '..' && !isAbsolute(inside)) return inside.replaceAll(sep, '/')
  }
  return null
}

/** The same for a file or folder that is there, wherever links lead from it. */
export const committed = (repo: string, path: string): string | null =>
  existsSync(path) ? pathInside(repo, realpathSync(path)) : null

/** The file beside the compose file that has its variables; null when there is none. */
export function ownVariables(repo: string, composeFile: string): string | null {
  const path = join(repo, dirname(composeFile), '.env')
  const own = committed(repo, path)
  return own !== null && statSync(path).isFile() ? own : null
}

const LOCAL = {
  mac: /^\/(?:Users|Volumes|private|var\/folders|Applications|System|Library)(?:\/|$)/,
  windows: /^(?:[a-z]:|[\\/]{2})/i,
  linux: /^\/(?:home|root|media|run\/media)(?:\/|$)/,
}

/** Whether the path is one of this computer's own, which the host doesn't have. */
export const localPath = (path: string): boolean => LOCAL[OS.family].test(path)

interface EnvFile {
  path: string
  required: boolean
}

export const envFilesOf = ({ env_file = [] }: ServiceDefinition): EnvFile[] =>
  env_file.flatMap(entry => {
    const { path, required = true } = typeof entry === 'string' ? { path: entry } : entry
    return path ? [{ path, required }] : []
  })

/** Compose starts nothing while one that a service names is missing, and most repositories leave theirs out. */
export async function touchMissingEnvFiles(model: ComposeModel, repo: string): Promise<string[]> {
  const made: string[] = []
  for (const { path, required } of Object.values(model.services).flatMap(envFilesOf)) {
    const inside = pathInside(repo, path)
    if (!required || !inside || existsSync(join(repo, inside))) continue
    await writeFile(await placeInside({ dir: repo, display: 'the repository' }, inside), '', { flag: 'wx' })
    made.push(inside)
  }
  return made
}
