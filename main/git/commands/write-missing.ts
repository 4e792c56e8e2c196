import { lstat, readdir, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { why } from './why'

/**
 * Writes files as they are in git's index, but never over an existing one: `git restore` would overwrite what somebody is
 * saving there. False when something was in the way, or a path isn't in the index.
 */
export async function writeMissing(handle: CheckoutHandle, paths: readonly string[]): Promise<boolean> {
  if (!paths.length) return true
  for (const path of paths) await removeEmpty(join(handle.dir, path))
  const result = await git(handle, ['checkout-index', '--index', '--quiet', '-z', '--stdin'], {
    input: paths.join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  // Git fails without a message where a file exists already, or isn't in the index.
  if (result.code !== 0 && (result.timedOut || result.stderr.trim())) throw new GitError(why(result))
  return result.code === 0
}

/** Removes a folder that has nothing but empty folders in it, so that a file can take its place. */
export async function removeEmpty(folder: string): Promise<void> {
  // `lstat` doesn't follow a symbolic link, so a linked folder stays as it is.
  if (!(await lstat(folder).catch(() => null))?.isDirectory()) return
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  if (!entries.every(entry => entry.isDirectory())) return

  // The deepest first.
  const below = entries
    .map(entry => join(entry.parentPath, entry.name))
    .toSorted()
    .reverse()
  for (const place of [...below, folder]) await rmdir(place).catch(() => {})
}
