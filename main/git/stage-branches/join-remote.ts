// Brings what others have pushed to a branch into the local one, so that nothing ever has to be pushed by force.

import { approvedTip, levelBase } from '../checkout/approved-base'
import { fastForward, resolveBase } from '../checkout/base-branch'
import { mergeHere } from '../checkout/merge-here'
import { goTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { type CheckoutHandle, must } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { howToMerge } from '../commands/how-to-merge'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { isLeftOut, keepCommits, LEFT_OUT } from '../commands/keep-commits'
import { mergeBase } from '../commands/merge-base'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import type { PhaseTarget } from '../phase-branches/records'
import { isSettled, remoteLandingOf } from './landed'
import { mergeBaseInto } from './merge-base-into'
import { conflictRef, joinParagraphs } from './names'
import type { StageTarget } from './records'

/**
 * Merges what others have pushed to the branch, as last fetched. False when there was nothing to merge. Throws when
 * that conflicts, and the branch is then as before. In conflicts of the files in `generatedPaths`, the local version
 * wins: they are written from data that everybody has.
 */
export async function mergeRemoteBranch(
  handle: CheckoutHandle,
  target: StageTarget | PhaseTarget,
  branch: string,
  generatedPaths: readonly string[] = [],
): Promise<boolean> {
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  const difference = await aheadBehind(handle, ours, theirs)
  if (!difference?.behind) return false
  if (!difference.ahead) {
    // Another computer may have begun anew without the work that is here.
    if (await isLeftOut(handle, ours)) await keepCommits(handle, ours, ours, theirs)
    await fastForward(handle, branch)
    return true
  }

  // A stage's remote branch may be left from an earlier round. A phase's isn't: that was dealt with when the phase began.
  const earlierRound = 'phase' in target ? null : await settleEarlierRound(handle, target, branch)
  if (earlierRound) return earlierRound === 'absorbed'

  await goTo(handle, branch)
  const merge = (...options: string[]) =>
    mergeHere(handle, theirs, `origin/${branch}`, [subjectOf(branch)], options)
  let merged = await merge()
  if (merged.conflicts.length && merged.conflicts.every(path => generatedPaths.includes(path))) {
    merged = await merge('--strategy-option=ours')
  }
  if (merged.code === 0) return true

  const { conflicts } = merged
  if (!conflicts.length) {
    throw new GitError(`Couldn’t merge what others have pushed to ${branch}: ${why(merged)}`)
  }
  throw new ApartError(
    `What others have pushed to ${branch} conflicts with the work here in ${someOf(conflicts)}.`,
    `Merge origin/${branch} into it in ${handle.display}, then retry. ${howToMerge(`origin/${branch}`, branch)}`,
  )
}

/**
 * Looks whether the stage's branch on the remote needs no merge, since its work is here in another form or was merged
 * before. "absorbed": its commits are now in the local branch's history, and nothing of their content. "done": nothing
 * was to do. Null: it has work that is still to be merged.
 */
async function settleEarlierRound(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
): Promise<'absorbed' | 'done' | null> {
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  const landing = await remoteLandingOf(handle, target, theirs, ours)
  const base = await resolveBase(handle, target.project.facts.branch)
  // The local branch was made anew since, or rebased to resolve a conflict. Either way it has their work in another form.
  const isHereOtherwise = landing || (await isAncestor(handle, theirs, conflictRef(target, branch)))
  if (!isHereOtherwise) {
    const approved = await approvedTip(handle, base)
    // Both were merged into the base branch already, so the local one needs nothing of the remote's.
    const areMerged = approved && (await isSettled(handle, target, { local: ours, remote: theirs }, approved))
    return areMerged ? 'done' : null
  }

  const isLeftOut = landing === 'replaced'
  if (isLeftOut) await keepCommits(handle, theirs, theirs)
  // What their branch has begun with is approved. Without it here, the next approval would take it off the base branch.
  await levelBase(handle, base)
  const begunWith = await mergeBase(handle, theirs, (await approvedTip(handle, base)) ?? ours)
  if (begunWith && !(await isAncestor(handle, begunWith, ours))) {
    await goTo(handle, branch)
    await mergeBaseInto(handle, base, branch)
  }
  await absorbHistory(handle, branch, { isLeftOut })
  return 'absorbed'
}

const subjectOf = (branch: string) => `Merge remote-tracking branch 'origin/${branch}'`

/**
 * Makes other commits part of the branch's history without their content: those of the remote's branch, so that this
 * one can be pushed, or those up to `theirs`. `isLeftOut`: the branch doesn't have that content in another form either.
 * The message says so, since other computers may still have these commits on their branch, and have to keep them
 * (`keepCommits`).
 */
export async function absorbHistory(
  handle: CheckoutHandle,
  branch: string,
  { isLeftOut = false, theirs = remoteRef(branch) } = {},
): Promise<void> {
  const ours = localRef(branch)
  const subject = theirs === remoteRef(branch) ? subjectOf(branch) : `Merge what was approved into ${branch}`
  const message = isLeftOut ? joinParagraphs(subject, LEFT_OUT + (await sha(handle, theirs))) : subject
  const parents = ['-p', ours, '-p', theirs]
  const args = [...(await identity(handle)), 'commit-tree', `${ours}^{tree}`, ...parents, '-m', message]
  const commit = (await must(handle, args)).trim()
  await must(handle, ['update-ref', '-m', message, ours, commit, `${ours}^0`])
}
