// Makes sure that the disk has room before git writes files into a work tree.

import { statfs } from 'node:fs/promises'
import { type CheckoutHandle, git } from '../commands/git'
import { GitError } from '../commands/git-error'
import { bringLargeFiles } from '../commands/remote'

/** With so much free space, the size of the change isn't looked up. */
const PLENTY_BYTES = 4 * 2 ** 30

/** Room for the index and whatever else git writes besides the files. */
const SPARE_BYTES = 16 * 2 ** 20

/**
 * Throws when the disk has no room for checking out or merging this revision. Git would stop halfway, and the files that it
 * leaves would look like the user's own changes. Also downloads the revision's large files: git has no access to the remote
 * while it writes the work tree.
 */
export async function ensureDiskSpace(handle: CheckoutHandle, revision: string): Promise<void> {
  await bringLargeFiles(handle, revision)
  const { bavail, bsize } = await statfs(handle.dir)
  const free = bavail * bsize
  if (free > PLENTY_BYTES || (await sizeOfChange(handle, revision)) + SPARE_BYTES < free) return
  throw new GitError(`The disk that holds ${handle.display} is full. Make room on it, then retry.`)
}

/** The size of all files that differ from the last commit, in bytes. */
async function sizeOfChange(handle: CheckoutHandle, revision: string): Promise<number> {
  const args = ['diff-tree', '-r', '--no-renames', '--diff-filter=d', 'HEAD', revision]
  const { stdout } = await git(handle, args)
  const blobs = [...stdout.matchAll(/^:\S+ \S+ \S+ (\S+)/gm)].map(([, blob]) => blob)
  const sizes = await git(handle, ['cat-file', '--batch-check=%(objectsize)'], { input: blobs.join('\n') })
  return sizes.stdout.split('\n').reduce((sum, size) => sum + (Number(size) || 0), 0)
}
