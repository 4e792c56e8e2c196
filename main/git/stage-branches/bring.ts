// Brings one approved commit to the approved base branch, with all that is below it and nothing else.

import { approvedName, approvedTip, levelBase, setWaiting, syncBase } from '../checkout/approved-base'
import { mergeOnto } from '../checkout/merge-here'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { secretToHoldBack } from '../commands/held-back'
import { howToMerge } from '../commands/how-to-merge'
import { mergeBase } from '../commands/merge-base'
import { localRef } from '../commands/refs'
import { someOf } from '../commands/some-of'
import { toldByHook } from '../commands/told-by-hook'
import { why } from '../commands/why'
import type { MarkOwner } from './landed'
import { asNeverSeen } from './tried-out'

interface Bringing {
  /** The approved commit. */
  commit: string
  /** The branch that it is on, for messages. */
  branch: string
  base: string
  /** The merge's message. The last paragraph has the lines by which it is found again. */
  paragraphs: string[]
  /** What the user does once the conflicts are resolved: "retry". */
  again: string
}

/**
 * Merges the commit into the approved base branch, and gives the merge. The push is left to `pushBase`. Throws at a conflict,
 * and the branch is then as before.
 */
export async function bringToBase(
  handle: CheckoutHandle,
  owner: MarkOwner,
  { commit, branch, base, paragraphs, again }: Bringing,
): Promise<string> {
  await levelBase(handle, base)
  const tip = await approvedTip(handle, base)
  // A secret that the base branch has already doesn't stop the merge: the next push of that branch reports it.
  const secret = await secretToHoldBack(handle, commit, tip ?? undefined)
  if (secret) {
    throw new GitError(
      `${secret.what}, and git keeps that though the line is deleted later. So ${branch} isn’t merged. Replace the secret by a new one, here too, or push ${branch} yourself if everybody may read it. Then ${again}.`,
    )
  }

  const { revision, text } = await asNeverSeen(handle, owner, { commit, base, text: paragraphs })
  const start = tip ?? (await mergeBase(handle, commit, localRef(base))) ?? commit
  const { merge, conflicts, isRefused, ...result } = await mergeOnto(handle, start, revision, branch, text)
  if (merge) {
    await setWaiting(handle, base, merge)
    return merge
  }

  // To resolve a conflict, the user needs all of the base branch. When their own commits there are in its way, they come first.
  await syncBase(handle, base).catch(error => {
    if (error instanceof GitError && error.isConflict) throw error
  })
  if (conflicts.length) {
    const isConflict = true
    const how = howToMerge(await approvedName(handle, base), branch)
    throw new GitError(
      `${branch} conflicts with ${base} in ${someOf(conflicts)}. Resolve it in ${handle.display}, then ${again}. ${how}`,
      isConflict,
    )
  }
  throw new GitError(
    isRefused
      ? `The repository’s own check has refused to merge ${branch} into ${base}: ${toldByHook(result)}. Mend that in ${handle.display}, then ${again}.`
      : `Couldn’t merge ${branch} into ${base}: ${why(result)}`,
  )
}
