// Makes a merge again that the user has resolved on a branch of theirs, without what else is on that branch.

import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { literalPaths } from '../commands/pathspec'
import { someOf } from '../commands/some-of'
import { unmergedPaths } from '../commands/unmerged-paths'
import { beside } from './spare-work-tree'

interface ResolvedMerge {
  /** The commit that `other` is merged into. No branch is moved. */
  onto: string
  other: string
  /** A commit of the user's that has both sides. The files with conflicts become as it has them. */
  resolved: string
  /**
   * What the user has committed on `branch` for another reason, and `resolved` has as well. All other files become as `resolved` has
   * them, since one side may need a change to work with the other. Without this, only the files with conflicts do.
   */
  unrelated?: { files: readonly string[]; branch: string }
  message: string
}

/** Gives the merge. Throws when the user has changed a file with conflicts for another reason as well. */
export const mergeAsResolved = (
  handle: CheckoutHandle,
  { onto, other, resolved, unrelated, message }: ResolvedMerge,
): Promise<string> =>
  beside(handle, onto, async place => {
    const author = await identity(place)
    await git(place, [...author, 'merge', '--no-ff', '--no-commit', '--quiet', other])
    const paths = await unmergedPaths(place)
    if (unrelated) {
      const { files, branch } = unrelated
      const mixed = paths.filter(path => files.includes(path))
      if (mixed.length) {
        throw new GitError(
          `${someOf(mixed)} has your own changes from ${branch}, too, which nobody has approved. If everybody may have them, run “git push origin ${branch}” in ${handle.display}, then retry.`,
        )
      }
      const differing = await must(place, ['diff', '--cached', '--name-only', '--no-renames', '-z', resolved])
      paths.push(...differing.split('\0').filter(path => path && !files.includes(path)))
    }
    if (paths.length) await must(place, ['reset', '--quiet', resolved, ...literalPaths(paths)])
    await must(place, [...author, 'commit', '--quiet', '-m', message])
    await must(place, ['reset', '--quiet', '--hard'])
    return (await must(place, ['rev-parse', 'HEAD'])).trim()
  })
