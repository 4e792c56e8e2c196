// Merges the branch of an approved stage into the base branch, but without commits that the approval hasn't seen.

import { syncBase } from '../checkout/base-branch'
import { mergeBranch } from '../checkout/merge-branch'
import { ownWorkSince } from '../checkout/not-approved'
import { pushBase } from '../checkout/publish-base'
import { goTo } from '../checkout/switch-to'
import { repositories } from '../checkout-types'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { deleteMerged } from '../commands/delete-merged'
import { askGit, type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { literalPaths } from '../commands/pathspec'
import { APPROVED, localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { landed } from './landed'
import { conflictRef, stageLabel, trailers } from './names'
import { pathsOf } from './paths'
import type { StageTarget } from './records'

interface MergeOptions {
  /** The run in whose log the merge is noted. Without one, it is noted nowhere. */
  runId?: string | null
  /** Merges only here: nothing is pushed, and no branch is deleted. */
  local?: boolean
  /** The branch surely has the stage's approved documents. */
  isApproved?: boolean
}

/**
 * Called before an approved stage's branch is merged: takes commits off it that people have made themselves and the
 * approval hasn't seen. They get a branch of their own, and the folder goes along with it. On the remote's branch they
 * are left out until the next fetch. Gives the sentence for the user, or null when there were none.
 */
export async function leaveOwnWork(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
): Promise<string | null> {
  const { local, remote } = await tipsOf(handle, branch)

  // An approval names the last commit here, and then the remote's if that was another one. When it names none (null), all
  // that the remote has counts as approved. Older servers don't keep any, but this computer may have noted the approval:
  // `ownWorkSince` reads such notes by itself.
  const approvedTips: string[] = []
  const { commits = remote && (await wasApprovedHere(handle, remote, base)) ? [] : null } = target.stage.gate
  // One that was never pushed may be missing on this computer.
  for (const commit of commits ?? [remote]) {
    if (commit && (await sha(handle, commit))) approvedTips.push(commit)
  }
  const approvedHere = approvedTips.at(0)
  const approvedOnRemote = approvedTips.at(-1)
  // Since the merge had a conflict, new commits are there to resolve it, and belong to what was approved.
  if (local && (await hasUnresolvedConflict(handle, target, branch, base))) approvedTips.push(local)

  const workOnRemote = remote ? await ownWorkSince(handle, remote, approvedTips, base) : null
  if (workOnRemote?.own.length) {
    const newTip = await tipWithoutOwnWork(
      handle,
      remote,
      approvedOnRemote,
      workOnRemote.before ?? localRef(base),
    )
    await must(handle, ['update-ref', remoteRef(branch), newTip])
  }

  const workHere = local ? await ownWorkSince(handle, local, approvedTips, base) : null
  const [newest] = [...(workHere?.own ?? []), ...(workOnRemote?.own ?? [])]
  if (!newest) return null

  let place = `It stays out of ${base}`
  if (workHere?.own.length) {
    const keptBranch = await keepCommits(handle, localRef(branch), branch)
    if ((await currentBranch(handle)) === branch) await goTo(handle, keptBranch ?? base)
    const newTip = await tipWithoutOwnWork(handle, local, approvedHere, workHere.before ?? localRef(base))
    await must(handle, ['branch', '--force', branch, newTip])
    if (keptBranch) place = `It’s on ${keptBranch} in ${handle.display} now`
  }
  return `“${newest.subject}” on ${branch} wasn’t approved. ${place}.`
}

/**
 * Where the branch ends without people's own commits: at `before`, the last commit before them. When somebody has
 * amended the approved commit, the branch lacks that, and it is used instead.
 */
async function tipWithoutOwnWork(
  handle: CheckoutHandle,
  tip: string | null,
  approvedTip: string | undefined,
  before: string,
): Promise<string> {
  const wasAmended = approvedTip && tip && !(await isAncestor(handle, approvedTip, tip))
  return wasAmended ? approvedTip : before
}

/**
 * Whether this computer has noted the approval of commits on the branch. Older servers don't keep which ones were
 * approved.
 */
const wasApprovedHere = async (handle: CheckoutHandle, tip: string, base: string) =>
  (await must(handle, ['for-each-ref', `--merged=${tip}`, `--no-merged=${localRef(base)}`, APPROVED])) !== ''

/**
 * Whether merging the approved branch had a conflict that nobody has resolved on the base branch since, here or on the
 * remote.
 */
async function hasUnresolvedConflict(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
) {
  const conflict = conflictRef(target, branch)
  if (!(await hasRef(handle, conflict))) return false
  for (const side of [localRef, remoteRef]) {
    if ((await landed(handle, target, conflict, base, side)) === 'merged') return false
  }
  return true
}

/**
 * Merges a stage's branch into the base branch and pushes that. Throws at a conflict, and the base branch is then as
 * before.
 */
export async function mergeInto(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
  { runId, local: onlyHere = false, isApproved = false }: MergeOptions = {},
): Promise<void> {
  await syncBase(handle, base)
  let landing = await landed(handle, target, localRef(branch), base)
  // "replaced": a later merge of the same stage took its place. That may be wrong when the computers' clocks differ. The approved
  // documents tell.
  if (landing === 'replaced' && isApproved && (await hasOtherDocuments(handle, target, branch, base))) {
    landing = null
  }

  if (!landing) {
    const paragraphs = mergeMessage(target, branch, base)
    const conflict = conflictRef(target, branch)
    const sha = await mergeBranch(handle, { branch, base, paragraphs, again: 'retry' }).catch(async error => {
      // Remembers where the branch was: commits after that resolve the conflict.
      if (error instanceof GitError && error.isConflict) {
        await must(handle, ['update-ref', conflict, localRef(branch)])
      }
      throw error
    })
    await git(handle, ['update-ref', '-d', conflict])
    await record(runId, { action: 'merge', branch, base, sha })
  }
  if (onlyHere) return

  const pushed = await pushBase(handle, base, target.project)
  if (pushed) await record(runId, { action: 'push', branch: pushed })
  if (landing !== 'replaced' && (await repositories().getDefaults()).deleteBranchAfterMerge) {
    await deleteMerged(handle, branch, base)
  }
}

/** Whether the stage's documents on its branch differ from those on the base branch. */
async function hasOtherDocuments(
  handle: CheckoutHandle,
  { stage }: StageTarget,
  branch: string,
  base: string,
): Promise<boolean> {
  const paths = await pathsOf(handle, stage)
  const args = ['diff', '--quiet', localRef(base), localRef(branch), ...literalPaths(paths)]
  return paths.length > 0 && (await askGit(handle, args)) === null
}

function mergeMessage({ project, stage }: StageTarget, branch: string, base: string): string[] {
  const approvedOn = stage.gate.approvedAt ? ` on ${stage.gate.approvedAt.slice(0, 10)}` : ''
  return [
    `Merge stage ${stageLabel(stage)} into ${base}`,
    `Stage ${stageLabel(stage)} was approved in Plovin Arbenza${approvedOn}; ${branch} carries its work.`,
    trailers(project, stage),
  ]
}
