import { statfs } from 'node:fs/promises'
import { type CheckoutHandle, git } from '../commands/git'
import { GitError } from '../commands/git-error'
import { bringLargeFiles } from '../commands/remote'

/** With this much room there is no need to look closer. */
const PLENTY_BYTES = 4 * 2 ** 30

/** For the index and whatever else git writes beside the files. */
const SPARE_BYTES = 16 * 2 ** 20

/**
 * When a disk fills up, git stops between the files of two branches, and what it leaves looks like the user's own
 * changes. So the work tree only changes when the result fits, and once its large files are here: git has no access to
 * the remote while it writes the work tree.
 */
export async function ensureDiskSpace(handle: CheckoutHandle, revision: string): Promise<void> {
  await bringLargeFiles(handle, revision)
  const { bavail, bsize } = await statfs(handle.dir)
  const free = bavail * bsize
  if (free > PLENTY_BYTES || (await sizeOfChange(handle, revision)) + SPARE_BYTES < free) return
  throw new GitError(`The disk that holds ${handle.display} is full. Make room on it, then retry.`)
}

async function sizeOfChange(handle: CheckoutHandle, revision: string): Promise<number> {
  const args = ['diff-tree', '-r', '--no-renames', '--diff-filter=d', 'HEAD', revision]
  const { stdout } = await git(handle, args)
  const blobs = [...stdout.matchAll(/^:\S+ \S+ \S+ (\S+)/gm)].map(([, blob]) => blob)
  const sizes = await git(handle, ['cat-file', '--batch-check=%(objectsize)'], { input: blobs.join('\n') })
  return sizes.stdout.split('\n').reduce((sum, size) => sum + (Number(size) || 0), 0)
}
