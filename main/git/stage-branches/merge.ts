// Merges approved stages into the approved base branch.

import type { Env } from '../../core/platform'
import { syncBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { pushBase } from '../checkout/publish-base'
import { isSpareWorkTree } from '../checkout/spare-work-tree'
import { goTo } from '../checkout/switch-to'
import { repositories } from '../checkout-types'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { deleteMerged } from '../commands/delete-merged'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { remoteMoved, tryPush } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { record } from '../run-log'
import { type ApprovedWork, bringStage } from './bring-stage'
import { landed } from './landed'
import { afterBaseWork } from './listeners'
import { branchOf } from './names'
import { note } from './notes'
import type { RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface MergeOptions extends ApprovedWork {
  env?: Env
  run?: RunRef | null
}

/**
 * Merges the commit that was approved, and pushes the base branch. Never fails: the stage’s note and the run’s log say how it
 * went. Gives why it failed, or null.
 */
export async function mergeStage(
  target: StageTarget,
  { env, run, ...what }: MergeOptions = {},
): Promise<string | null> {
  const { project } = target
  const job = async (handle: CheckoutHandle) => {
    await fetch(handle)
    const branch = await branchOf(handle, target)
    const base = await resolveBase(handle, project.facts.branch)
    note(target, { busy: `Merging into ${base}…` })
    const merged = await bringStage(handle, target, { ...what, branch, base, runId: run?.id })

    // The user has the work on this computer, also when it can't be pushed.
    const follow = () => leaveBranch(handle, target, branch, base).then(() => null, messageOf)
    let following = await follow()
    const pushed = await pushBase(handle, base).catch(error => {
      const reasons = new Set([following, messageOf(error)])
      throw new GitError([...reasons].filter(Boolean).join(' '))
    })
    if (pushed) await record(run?.id, { action: 'push', branch: pushed })
    const pushError = merged && (await pushStageBranch(handle, branch, merged))
    // Others may have pushed meanwhile. And when the user has to merge it themselves, they find it on the remote's branch now.
    if (pushed) following = await follow()
    if ((await repositories().getDefaults()).deleteBranchAfterMerge) await deleteMerged(handle, branch, base)
    note(target, { busy: null, error: pushError ? `Couldn’t push ${branch}: ${pushError}` : null })
    // What was approved has arrived. This says what the user has to do for their own branch.
    if (following) handle.notices.push(following)
  }

  // Without `by`, the merge runs in a spare work tree while anybody has the folder, also this stage: it switches branches.
  const failure = await stageJob(target, job, { env, by: undefined }).then(() => null, messageOf)
  afterBaseWork(project.id)
  return failure
}

/** The user's base branch follows the approved one. The folder goes there, unless its branch has something that isn't merged. */
async function leaveBranch(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
): Promise<void> {
  await mustBeIdle(handle)
  await syncBase(handle, base)
  const isOnBranch = !isSpareWorkTree(handle) && (await currentBranch(handle)) === branch
  if (isOnBranch && (await landed(handle, target, localRef(branch), localRef(base)))) await goTo(handle, base)
}

/** Pushes the stage's branch up to the approved commit. Gives why that was refused, or null. */
async function pushStageBranch(
  handle: CheckoutHandle,
  branch: string,
  commit: string,
): Promise<string | null> {
  const { local, remote } = await tipsOf(handle, branch)
  if ((!local && !remote) || (await isAncestor(handle, commit, remoteRef(branch)))) return null
  const refused = await tryPush(handle, branch, { tip: commit })
  // Commits that others have pushed meanwhile weren't approved. They stay on the remote's branch.
  return refused && !remoteMoved(refused.reason) ? refused.reason : null
}
