// Merges a phase's branch into the base branch, or follows when its pull request was merged on the remote.

import { approvedTip, goToBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { pushBase } from '../checkout/publish-base'
import { lockedGit } from '../checkout/queue'
import { repositories } from '../checkout-types'
import { aheadBehind } from '../commands/ahead-behind'
import { deleteMerged } from '../commands/delete-merged'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { bringToBase } from '../stage-branches/bring'
import { mergeRemoteBranch } from '../stage-branches/join-remote'
import { landed } from '../stage-branches/landed'
import { stageLabel, trailers } from '../stage-branches/names'
import { phaseBranchOf, phaseLabel } from './names'
import type { PhaseTarget } from './records'

/**
 * Called after the phase's pull request was merged: updates the base branch here and checks it out. Gives a warning or
 * null.
 */
export const settleMergedPhase = (target: PhaseTarget): Promise<string | null> =>
  lockedGit(target.checkout, async handle => {
    await mustBeIdle(handle)
    const branch = await phaseBranchOf(handle, target)
    const offline = await fetch(handle)
    const base = await resolveBase(handle, target.project.facts.branch)
    await goToBase(handle, base)
    await tidyUp(handle, branch, base)
    return offline && `Couldn’t reach the remote: ${offline}`
  })

/**
 * Merges a phase without a pull request, and gives the base branch's new last commit. `head` is the commit that was
 * approved: throws when the branch has another one by now.
 */
export const mergePhaseLocally = (
  target: PhaseTarget,
  { runId, head }: { runId?: string | null; head?: string | null } = {},
): Promise<string> =>
  lockedGit(target.checkout, async handle => {
    await mustBeIdle(handle)
    const branch = await phaseBranchOf(handle, target)
    if (!(await hasRef(handle, localRef(branch)))) {
      throw new GitError(`${branch} doesn’t exist in ${handle.display}.`)
    }

    await fetch(handle)
    const isSame = (await sha(handle, localRef(branch))) === head
    if (head && (!isSame || (await aheadBehind(handle, head, remoteRef(branch)))?.behind)) {
      throw new GitError(`${branch} has just changed. Look at it, then approve again.`)
    }

    await mergeRemoteBranch(handle, target, branch)
    const base = await resolveBase(handle, target.project.facts.branch)
    const commit = (await sha(handle, localRef(branch))) ?? ''
    const approved = await approvedTip(handle, base)
    if (!approved || (await landed(handle, target, commit, approved)) !== 'merged') {
      const paragraphs = mergeMessage(target, branch, base)
      const merge = await bringToBase(handle, target, {
        commit,
        branch,
        base,
        paragraphs,
        again: 'approve again',
      })
      await record(runId, { action: 'merge', branch, base, sha: merge })
    }

    // If the user's own base branch can't follow, the phase is merged all the same. The next one says what they can do.
    await goToBase(handle, base).catch(() => {})
    const pushed = await pushBase(handle, base)
    if (pushed) await record(runId, { action: 'push', branch: pushed })
    await push(handle, branch)
    await tidyUp(handle, branch, base)
    return (await approvedTip(handle, base)) ?? ''
  })

/** Deletes the merged branch, if the user wants that. */
async function tidyUp(handle: CheckoutHandle, branch: string, base: string): Promise<void> {
  if ((await repositories().getDefaults()).deleteBranchAfterMerge) await deleteMerged(handle, branch, base)
}

function mergeMessage({ project, stage, phase }: PhaseTarget, branch: string, base: string): string[] {
  const label = phaseLabel(phase)
  return [
    `Merge phase ${label} into ${base}`,
    `Phase ${label} of stage ${stageLabel(stage)} was approved in Plovin Arbenza; ${branch} carries its work.`,
    `Plovin-Phase: ${label}\n${trailers(project, stage)}`,
  ]
}
