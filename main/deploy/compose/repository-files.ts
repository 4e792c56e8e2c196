// Which files of a compose model are the repository's, and which are this computer's own.

import { existsSync, realpathSync, statSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { OS } from '../../core/platform'
import { placeInside } from '../../git'
import type { ComposeModel, ServiceDefinition } from './model'

/**
 * The path as it is within the repository, such as "config/app.conf". Empty: it is the repository's own folder. Null: it leads
 * elsewhere.
 */
export function pathInside(repo: string, path: string): string | null {
  // Compose may have followed a link to the repository.
  for (const root of [resolve(repo), realpathSync(repo)]) {
    const inside = relative(root, path)
    if (inside.split(sep, 1)[0] !== '..' && !isAbsolute(inside)) return inside.replaceAll(sep, '/')
  }
  return null
}

/** The path within the repository that a file or folder really has, after all links. Null also when there is none. */
export const realPathInside = (repo: string, path: string): string | null =>
  existsSync(path) ? pathInside(repo, realpathSync(path)) : null

/** The .env beside the compose file, which has default values for its variables; null when there is none. */
export function defaultEnvFile(repo: string, composeFile: string): string | null {
  const path = join(repo, dirname(composeFile), '.env')
  const pathInRepo = realPathInside(repo, path)
  return pathInRepo !== null && statSync(path).isFile() ? pathInRepo : null
}

/** Where each system keeps its users' files, disks and programs. */
const LOCAL = {
  mac: /^\/(?:Users|Volumes|private|var\/folders|Applications|System|Library)(?:\/|$)/,
  windows: /^(?:[a-z]:|[\\/]{2})/i,
  linux: /^\/(?:home|root|media|run\/media)(?:\/|$)/,
}

/** Whether the path is one of this computer's own, which the host doesn't have. */
export const localPath = (path: string): boolean => LOCAL[OS.family].test(path)

interface EnvFile {
  path: string
  /** The service doesn't start without it. */
  required: boolean
}

/** The files of variables that a service names. */
export const envFilesOf = ({ env_file = [] }: ServiceDefinition): EnvFile[] =>
  env_file.flatMap(entry => {
    const { path, required = true } = typeof entry === 'string' ? { path: entry } : entry
    return path ? [{ path, required }] : []
  })

/**
 * Makes the files of variables that services name and the repository lacks, as empty ones: Compose does nothing while one is
 * missing, and most repositories leave theirs out. Answers their paths.
 */
export async function touchMissingEnvFiles(model: ComposeModel, repo: string): Promise<string[]> {
  const madeFiles: string[] = []
  for (const { path, required } of Object.values(model.services).flatMap(envFilesOf)) {
    const inside = pathInside(repo, path)
    if (!required || !inside || existsSync(join(repo, inside))) continue
    await writeFile(await placeInside({ dir: repo, display: 'the repository' }, inside), '', { flag: 'wx' })
    madeFiles.push(inside)
  }
  return madeFiles
}
