// Checks, before a merge, that no file gets lost by it which git wouldn't look after.

import { selfAndParents } from '../commands/add-ignored'
import { changedFiles } from '../commands/changed-files'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { tryMerge } from '../commands/try-merge'
import { existingPaths } from '../exists'
import { ensureDiskSpace } from './must-fit'

/**
 * Throws when the disk has no room for the merge, or when it would overwrite ignored files, as an ".env" with keys: git
 * itself looks after neither.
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
 * Throws when local changes are in the way of a merge in the folder itself, whose conflicts somebody resolves there.
 * Git would notice that only during the merge, and take all changes out of the folder and back: what is saved in that
 * moment would be lost, and everything if git were killed.
 */
export async function ensureChangesAreSafe(handle: CheckoutHandle, revision: string): Promise<void> {
  const merged = await filesMergeWrites(handle, revision)
  // A changed file is also in the way where the merge needs a folder, and a changed folder where it needs a file.
  const files = new Set(merged)
  const places = new Set(merged.flatMap(selfAndParents))
  // A submodule's folder stays as it is in every merge.
  const changed = await changedFiles(handle, [], ['--ignore-submodules=all'])
  const touched = changed
    .map(({ path }) => path)
    .filter(path => places.has(path) || selfAndParents(path).some(place => files.has(place)))
  if (touched.length) {
    throw new GitError(
      `Your changes to ${someOf(touched)} in ${handle.display} aren’t committed, and the merge would overwrite them. Commit them, or move your version to another folder, then retry.`,
    )
  }
}

const changedNames = async (handle: CheckoutHandle, ...diffArgs: string[]): Promise<string[]> =>
  (await must(handle, ['diff', '--name-only', '-z', '--no-renames', ...diffArgs])).split('\0').filter(Boolean)

/** The files that a merge writes. A change to a file that was renamed here counts for its new name. */
export async function filesMergeWrites(handle: CheckoutHandle, revision: string): Promise<string[]> {
  const merged = await tryMerge(handle, 'HEAD', revision)
  if (merged) return [...(await differing(handle, 'HEAD', merged.tree)), ...merged.conflicts]

  // This git can't try merges: the files that were changed there and differ from here come close.
  const differingFiles = new Set(await changedNames(handle, 'HEAD', revision))
  return (await changedNames(handle, `HEAD...${revision}`)).filter(path => differingFiles.has(path))
}
