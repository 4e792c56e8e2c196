import { lstat, readdir, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { whyFailed } from './why'

/**
 * Writes files as they are in the index, but never over anything: "git restore" would take what is being saved there. False when
 * something was there.
 */
export async function writeMissing(handle: CheckoutHandle, paths: readonly string[]): Promise<boolean> {
  if (!paths.length) return true
  for (const path of paths) await removeEmpty(join(handle.dir, path))
  const result = await git(handle, ['checkout-index', '--index', '--quiet', '-z', '--stdin'], {
    input: paths.join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  // Git fails without a word for what is there, or isn't in the index.
  if (result.code !== 0 && (result.timedOut || result.stderr.trim())) throw new GitError(whyFailed(result))
  return result.code === 0
}

/** A folder in the place of a file, once what was in it is out. Git's own folder of a submodule has empty ones that it needs. */
export async function removeEmpty(folder: string): Promise<void> {
  // `lstat` doesn't follow a symbolic link, so a linked folder stays as it is.
  if (!(await lstat(folder).catch(() => null))?.isDirectory()) return
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  if (!entries.every(entry => entry.isDirectory())) return
  const below = entries
    .map(entry => join(entry.parentPath, entry.name))
    .toSorted()
    .reverse()
  for (const place of [...below, folder]) await rmdir(place).catch(() => {})
}
