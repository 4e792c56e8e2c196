// A whole copy of one commit beside the checkout, for what is built, shown or read from it while the folder is in use.

import { mkdir, readdir, readlink, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Checkout } from '../checkout-types'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { bringLargeFiles } from '../commands/remote'
import { sha } from '../commands/sha'
import { exists } from '../exists'
import { linksOut } from './links-out'
import { lockedGit } from './queue'

/** Those in use. Whatever else is there was left by a process that is gone. */
const usedFolders = new Set<string>()
let count = 0

/**
 * `work` gets the copy's folder, which is gone afterwards. `name`: of its place, for one that is always the same; whoever gives it sees
 * to it that nobody else does meanwhile.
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
  const found = await sha(handle, commit)
  if (!found) throw new GitError(`${commit} isn’t in ${handle.display} anymore.`)
  await mkdir(dirname(place), { recursive: true })
  await bringLargeFiles(handle, found)
  const long = { timeoutMs: WORK_TREE_TIMEOUT_MS }
  // A checkout may have only some files, and the copy would have as few.
  const whole = ['-c', 'core.sparseCheckout=false']
  await gitOrThrow(handle, [...whole, 'worktree', 'add', '--quiet', '--detach', place, found], long)
  if (await exists(join(place, '.gitmodules'))) {
    await gitOrThrow(
      { ...handle, dir: place },
      ['submodule', 'update', '--quiet', '--init', '--recursive'],
      long,
    )
  }
  // A link that leads out of the copy would take what it finds there along. It stays as the text that git keeps of it.
  for (const path of await linksOut(place, handle.env)) {
    const target = await readlink(join(place, path))
    await rm(join(place, path))
    await writeFile(join(place, path), target)
  }
}

async function clearUnused(handle: CheckoutHandle, folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const place = join(folder, name)
    if (usedFolders.has(place)) continue
    await rm(place, { recursive: true, force: true, maxRetries: 5 })
    await git(handle, ['worktree', 'remove', '--force', '--force', place])
  }
  if (!usedFolders.size) await rm(folder, { recursive: true, force: true })
}
