/*
 * Brings a checked-out branch up to its base's approved tip, and turns a merge that ends with a
 * non-zero code into a GitError.
 */
import { approvedName, approvedTip } from '../checkout/approved-base'
import { mergeHere } from '../checkout/merge-here'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { howToMerge } from '../commands/how-to-merge'
import { isAncestor } from '../commands/is-ancestor'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'

/** Merges the approved base branch into `branch`, which is checked out. Throws at a conflict, and the branch is then as before. */
export async function mergeBaseInto(handle: CheckoutHandle, base: string, branch: string): Promise<void> {
  const tip = await approvedTip(handle, base)
  // Without a tip, or when HEAD already contains it, this returns just as after a successful
  // merge, so callers can't tell the cases apart.
  if (!tip || (await isAncestor(handle, tip, 'HEAD'))) return
  const merged = await mergeHere(handle, tip, base, [`Merge ${base} into ${branch}`])
  if (merged.code === 0) return
  const { conflicts } = merged
  const name = await approvedName(handle, base)
  // The last argument is true only when conflicting paths were listed; a merge that failed
  // otherwise gets the other message and false.
  throw new GitError(
    conflicts.length
      ? `What has reached ${base} since conflicts with the work on ${branch} in ${someOf(conflicts)}. Merge ${name} into it in ${handle.display}, then retry. ${howToMerge(name, branch)}`
      : `Couldn’t merge ${base} into ${branch}: ${why(merged)}`,
    conflicts.length > 0,
  )
}
