// Makes a copy of all files of one commit beside the checkout, to build, show or read them while the folder is in use.

import { mkdir, readdir, readlink, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Checkout } from '../checkout-types'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { bringLargeFiles } from '../commands/remote'
import { sha } from '../commands/sha'
import { exists } from '../exists'
import { linksOut } from './links-out'
import { lockedGit } from './queue'

/** The copies in use. All others were left by a killed process. */
const usedFolders = new Set<string>()
/** Numbers the copies of this process. */
let count = 0

/**
 * `work` gets the copy's folder, which is deleted afterwards. `name` is given when the folder's path has to be the same
 * each time. The caller then makes sure that only one such copy is in use.
 */
export async function inWorkTree<T>(
  checkout: Checkout,
  commit: string,
  work: (path: string) => Promise<T>,
  name = `${process.pid}-${++count}`,
): Promise<T> {
  const place = join(dirname(checkout.path), `.${basename(checkout.path)}.copies`, name)
  usedFolders.add(place)
  try {
    await lockedGit(checkout, async handle => {
      await clearUnused(handle, dirname(place))
      await makeCopy(handle, commit, place)
    })
    return await work(place)
  } finally {
    usedFolders.delete(place)
    await lockedGit(checkout, handle => clearUnused(handle, dirname(place))).catch(() => {})
  }
}

async function makeCopy(handle: CheckoutHandle, commit: string, place: string): Promise<void> {
  const fullCommit = await sha(handle, commit)
  if (!fullCommit) throw new GitError(`${commit} isn’t in ${handle.display} anymore.`)
  await mkdir(dirname(place), { recursive: true })
  await bringLargeFiles(handle, fullCommit)

  const longTimeout = { timeoutMs: WORK_TREE_TIMEOUT_MS }
  // A sparse checkout has only some files, but the copy needs all.
  const allFiles = ['-c', 'core.sparseCheckout=false']
  await must(handle, [...allFiles, 'worktree', 'add', '--quiet', '--detach', place, fullCommit], longTimeout)
  if (await exists(join(place, '.gitmodules'))) {
    await must(
      { ...handle, dir: place },
      ['submodule', 'update', '--quiet', '--init', '--recursive'],
      longTimeout,
    )
  }

  // Links that lead out of the copy become text files with the link's target: what they lead to must not get into a build.
  for (const path of await linksOut(place, handle.env)) {
    const target = await readlink(join(place, path))
    await rm(join(place, path))
    await writeFile(join(place, path), target)
  }
}

/** Deletes the copies that aren't in use. */
async function clearUnused(handle: CheckoutHandle, folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const place = join(folder, name)
    if (usedFolders.has(place)) continue
    await rm(place, { recursive: true, force: true, maxRetries: 5 })
    await git(handle, ['worktree', 'remove', '--force', '--force', place])
  }
  if (!usedFolders.size) await rm(folder, { recursive: true, force: true })
}
