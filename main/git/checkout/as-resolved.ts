// Makes a merge again that the user has resolved on a branch of theirs, without what else is on that branch.

import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { literalPaths } from '../commands/pathspec'
import { someOf } from '../commands/some-of'
import { unmergedPaths } from '../commands/unmerged-paths'
import { beside } from './spare-work-tree'

interface Sides {
  /** The commit that `other` is merged into. No branch is moved. */
  onto: string
  other: string
}

interface ResolvedMerge extends Sides {
  /** A commit of the user's that has both sides. The files with conflicts become as it has them. */
  resolved: string
  /** The files that the user has changed on `branch` for another reason, as `resolved` has them, too. */
  unrelated: { files: readonly string[]; branch: string }
  /**
   * With it, what `resolved` has changed in files without conflicts is taken over, too, but for these files: one side may
   * need such a change to work with the other. Without it, only the files with conflicts are taken over.
   */
  withOtherFilesBut?: readonly string[]
  message: string
}

/** The files that somebody has changed in commits which `commit` has, and neither side. */
export async function filesBeside(
  handle: CheckoutHandle,
  commit: string,
  { onto, other }: Sides,
): Promise<string[]> {
  const search = ['log', '--no-merges', '--no-renames', '--name-only', '--format=', '-z']
  const names = await must(handle, [...search, commit, '--not', onto, other, '--'])
  return names.split('\0').filter(Boolean)
}

/** Gives the merge. Throws when the user has changed a file with conflicts for another reason as well. */
export const mergeAsResolved = (
  handle: CheckoutHandle,
  { onto, other, resolved, unrelated: { files, branch }, withOtherFilesBut, message }: ResolvedMerge,
): Promise<string> =>
  beside(handle, onto, async place => {
    const author = await identity(place)
    // The user has joined the two, also where each had begun on its own.
    const options = ['--no-ff', '--no-commit', '--quiet', '--allow-unrelated-histories']
    await git(place, [...author, 'merge', ...options, other])
    const conflicts = await unmergedPaths(place)
    const mixed = conflicts.filter(path => files.includes(path))
    if (mixed.length) {
      throw new GitError(
        `${someOf(mixed)} has your own changes from ${branch}, too, which nobody has approved. If everybody may have them, run “git push origin ${branch}” in ${handle.display}, then retry.`,
      )
    }

    const takenOver = [...conflicts]
    if (withOtherFilesBut) {
      const differing = await must(place, ['diff', '--cached', '--name-only', '--no-renames', '-z', resolved])
      const unrelated = [...files, ...withOtherFilesBut]
      takenOver.push(...differing.split('\0').filter(path => path && !unrelated.includes(path)))
    }
    if (takenOver.length) await must(place, ['reset', '--quiet', resolved, ...literalPaths(takenOver)])
    // There is nothing new to commit where `onto` has the other side already.
    await must(place, [...author, 'commit', '--allow-empty', '--quiet', '-m', message])
    await must(place, ['reset', '--quiet', '--hard'])
    return (await must(place, ['rev-parse', 'HEAD'])).trim()
  })
