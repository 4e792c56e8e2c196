import { selfAndParents } from '../commands/add-ignored'
import { changedFiles } from '../commands/changed-files'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { tryMerge } from '../commands/try-merge'
import { existingPaths } from '../exists'
import { ensureDiskSpace } from './must-fit'

/**
 * What git doesn't look after by itself when it merges: that the disk has room, and that files which it ignores, an
 * ".env" with keys in it, aren't overwritten by committed ones.
 */
export async function ensureMergeIsSafe(handle: CheckoutHandle, revision: string): Promise<void> {
  await ensureDiskSpace(handle, revision)
  const args = ['diff', '--name-only', '-z', '--no-renames', '--diff-filter=A', `HEAD...${revision}`]
  const added = (await git(handle, args)).stdout.split('\0').filter(Boolean)
  const overwritable = await existingPaths(handle.dir, added)
  if (!overwritable.length) return
  const ignored = await git(handle, ['check-ignore', '-z', '--stdin'], { input: overwritable.join('\0') })
  const files = ignored.stdout.split('\0').filter(Boolean)
  if (files.length) {
    throw new GitError(
      `The merge would overwrite ${someOf(files)}, which git ignores in ${handle.display}. Move it away, then retry.`,
    )
  }
}

/**
 * For a merge in the folder itself, whose conflicts somebody resolves there. Git notices such changes only on its way, and then takes
 * all of them out of the folder and back: what is saved meanwhile is gone, and so is everything when it is killed.
 */
export async function ensureChangesAreSafe(handle: CheckoutHandle, revision: string): Promise<void> {
  const merged = await filesMergeWrites(handle, revision)
  const files = new Set(merged)
  const places = new Set(merged.flatMap(selfAndParents))
  // A submodule's folder stays as it is in every merge.
  const changed = await changedFiles(handle, [], ['--ignore-submodules=all'])
  const touched = changed
    .map(({ path }) => path)
    .filter(path => places.has(path) || selfAndParents(path).some(at => files.has(at)))
  const inTheWay = [...new Set([...(await changedNames(handle, '--cached')), ...touched])]
  if (inTheWay.length) {
    throw new GitError(
      `Local changes in ${handle.display} are in the way of the merge: ${someOf(inTheWay)}. Commit them, then retry.`,
    )
  }
}

const changedNames = async (handle: CheckoutHandle, ...what: string[]): Promise<string[]> =>
  (await gitOrThrow(handle, ['diff', '--name-only', '-z', '--no-renames', ...what]))
    .split('\0')
    .filter(Boolean)

/** The files that a merge writes: a change to one that was renamed here arrives under its new name. */
async function filesMergeWrites(handle: CheckoutHandle, revision: string): Promise<string[]> {
  const merged = await tryMerge(handle, 'HEAD', revision)
  if (merged) return [...(await differing(handle, 'HEAD', merged.tree)), ...merged.conflicts]
  const differingFiles = new Set(await changedNames(handle, 'HEAD', revision))
  return (await changedNames(handle, `HEAD...${revision}`)).filter(path => differingFiles.has(path))
}
