// Finds how the user has resolved the conflict that the merge of an approved stage had.

import { filesBeside, mergeAsResolved } from '../checkout/as-resolved'
import { type CheckoutHandle, must } from '../commands/git'
import { hasRemote } from '../commands/has-remote'
import { isAncestor } from '../commands/is-ancestor'
import { mergeBase } from '../commands/merge-base'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { ownCommits } from '../commands/whose-commits'

interface Conflict {
  /** The reference that marks where the branch ended when the merge had the conflict. */
  mark: string
  branch: string
  base: string
  /** The approved commit. */
  commit: string
  /** Where the approved base branch ends. */
  tip: string | null
}

/** The commit to merge in place of the approved one, without the conflict. Null: nobody has resolved that yet. */
export async function resolutionOf(handle: CheckoutHandle, conflict: Conflict): Promise<string | null> {
  const before = await sha(handle, conflict.mark)
  const newest = await sha(handle, localRef(conflict.branch))
  if (!before || !newest || before === newest) return null
  return (await withoutUnapproved(handle, { resolved: newest, before }, conflict)) ?? newest
}

/**
 * To resolve a conflict with main, most people merge their own main, and with it what they have committed there themselves. And
 * the branch may have gone on since its approval, up to `before`, where it ended when the conflict was found, or later. Nobody has
 * approved either, so the merge is made again without them. Null: `resolved` has nothing of that kind.
 */
async function withoutUnapproved(
  handle: CheckoutHandle,
  { resolved, before }: { resolved: string; before: string },
  { branch, base, commit, tip }: Conflict,
): Promise<string | null> {
  const ownMain = await mergeBase(handle, resolved, localRef(base))
  // Without a remote, there is nobody to keep it from.
  if (!tip || !ownMain || !(await hasRemote(handle))) return null
  const sides = { onto: commit, other: tip }
  const onMain = await filesBeside(handle, ownMain, sides)
  const addedLate = [
    ...(await filesBeside(handle, before, sides)),
    ...(await filesAddedByHand(handle, resolved, { ...sides, since: [before, ownMain] })),
  ]
  if (!onMain.length && !addedLate.length) return null
  return mergeAsResolved(handle, {
    ...sides,
    resolved,
    unrelated: { files: onMain, branch: base },
    withOtherFilesBut: addedLate,
    message: `Merge ${base} into ${branch}`,
  })
}

/**
 * The files of what people have committed themselves on the branch since the conflict, but for merges. Where nobody has
 * merged the two sides, such a commit is what resolves the conflict, and there are none.
 */
async function filesAddedByHand(
  handle: CheckoutHandle,
  resolved: string,
  { onto, other, since }: { onto: string; other: string; since: readonly string[] },
): Promise<string[]> {
  for (const side of [onto, other]) {
    if (!(await isAncestor(handle, side, resolved))) return []
  }
  const own = await ownCommits(handle, [resolved, '--not', onto, other, ...since])
  const commits = own.flatMap(({ sha, isMerge }) => (isMerge ? [] : sha))
  if (!commits.length) return []
  const show = ['show', '--no-renames', '--name-only', '--format=', '-z']
  return (await must(handle, [...show, ...commits, '--'])).split('\0').filter(Boolean)
}
