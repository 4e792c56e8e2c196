import { ownMemberId } from '../../session'
import { syncBase } from '../checkout/base-branch'
import { mergeBranch } from '../checkout/merge-branch'
import { lastWithout, leaveLate, notApproved } from '../checkout/not-approved'
import { pushBase } from '../checkout/publish-base'
import { goTo } from '../checkout/switch-to'
import { repositories } from '../checkout-types'
import { currentBranch } from '../commands/current-branch'
import { deleteMerged } from '../commands/delete-merged'
import { ask, type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { keepCommits } from '../commands/keep-commits'
import { only } from '../commands/pathspec'
import { localRef } from '../commands/refs'
import { record } from '../run-log'
import { landed } from './landed'
import { conflictRef, stageLabel, trailers } from './names'
import { pathsOf } from './paths'
import type { StageTarget } from './records'

interface MergeOptions {
  runId?: string | null
  /** Neither push nor delete anything. */
  local?: boolean
  /** The branch has the stage's documents as they were approved. */
  isApproved?: boolean
}

/**
 * Before a stage's branch is merged that may have been approved on another computer: what somebody has committed there themselves, and no
 * approval has named, gets a branch of its own. The folder goes along with it. Says so when there was something.
 */
export async function leaveOwnWork(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
): Promise<string | null> {
  const conflict = conflictRef(target, branch)
  // Somebody may have resolved it on the base branch itself: what is committed here since then is no part of that.
  if ((await hasRef(handle, conflict)) && (await landed(handle, target, conflict, base)) !== 'merged')
    return null
  const { approvedBy } = target.stage.gate
  // A colleague has seen what was there by then. An approval here that never arrived says nothing of that.
  const isTheirs = !!approvedBy && ![approvedBy, null].includes(await ownMemberId())
  const late = isTheirs ? [] : await leaveLate(handle, branch, base)
  const own = await notApproved(handle, base, branch)
  if (!own[0])
    return late[0] ? `“${late[0].subject}” on ${branch} wasn’t approved. It stays out of ${base}.` : null
  // What the application has added since then is no reason to stop: approved texts are merged as such.
  const approved = await lastWithout(handle, own, base, branch)
  const kept = await keepCommits(handle, localRef(branch), branch)
  if ((await currentBranch(handle)) === branch) await goTo(handle, kept ?? base)
  await must(handle, ['branch', '--force', branch, approved ?? localRef(base)])
  const place = kept ? `It’s on ${kept} in ${handle.display} now` : `It stays out of ${base}`
  return `“${own[0].subject}” on ${branch} wasn’t approved. ${place}.`
}

/** Brings a stage branch onto the base branch and publishes that. Throws on a conflict, the base being as before. */
export async function mergeInto(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
  { runId, local = false, isApproved = false }: MergeOptions = {},
): Promise<void> {
  await syncBase(handle, base)
  const found = await landed(handle, target, localRef(branch), base)
  // "Replaced" goes by the clocks of several computers.
  const isMissing =
    found === 'replaced' && isApproved && (await hasOtherDocuments(handle, target, branch, base))
  const landing = isMissing ? null : found
  if (!landing) {
    const paragraphs = mergeMessage(target, branch, base)
    const conflict = conflictRef(target, branch)
    const sha = await mergeBranch(handle, { branch, base, paragraphs, again: 'retry' }).catch(async error => {
      if (error instanceof GitError && error.isConflict)
        await must(handle, ['update-ref', conflict, localRef(branch)])
      throw error
    })
    await git(handle, ['update-ref', '-d', conflict])
    await record(runId, { action: 'merge', branch, base, sha })
  }
  if (local) return
  const pushed = await pushBase(handle, base)
  if (pushed) await record(runId, { action: 'push', branch: pushed })
  if (landing !== 'replaced' && (await repositories().getDefaults()).deleteBranchAfterMerge)
    await deleteMerged(handle, branch, base)
}

async function hasOtherDocuments(
  handle: CheckoutHandle,
  { stage }: StageTarget,
  branch: string,
  base: string,
): Promise<boolean> {
  const paths = await pathsOf(handle, stage)
  const args = ['diff', '--quiet', localRef(base), localRef(branch), ...only(paths)]
  return paths.length > 0 && (await ask(handle, args)) === null
}

function mergeMessage({ project, stage }: StageTarget, branch: string, base: string): string[] {
  const day = stage.gate.approvedAt?.slice(0, 10)
  return [
    `Merge stage ${stageLabel(stage)} into ${base}`,
    `Stage ${stageLabel(stage)} was approved in Plovin Arbenza${day ? ` on ${day}` : ''}; ${branch} carries its work.`,
    trailers(project, stage),
  ]
}
