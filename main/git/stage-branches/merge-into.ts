import { syncBase } from '../checkout/base-branch'
import { mergeBranch } from '../checkout/merge-branch'
import { ownWorkSince } from '../checkout/not-approved'
import { pushBase } from '../checkout/publish-base'
import { goTo } from '../checkout/switch-to'
import { repositories } from '../checkout-types'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { deleteMerged } from '../commands/delete-merged'
import { askGit, type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { literalPaths } from '../commands/pathspec'
import { APPROVED, localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { logGitAction } from '../run-log'
import { landingOf } from './landed'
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
 * Before an approved stage's branch is merged: what somebody has committed there themselves, and its approval hasn't seen, stays out, until
 * the next fetch also on the remote's branch. Here it gets a branch of its own, and the folder goes along with it. Says so when there was
 * something.
 */
export async function leaveOwnWork(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
): Promise<string | null> {
  const { local, remote } = await tipsOf(handle, branch)
  const seen: string[] = []
  const { commits = remote && (await wasApprovedHere(handle, remote, base)) ? [] : null } = target.stage.gate
  // What was never pushed, no other computer has.
  for (const commit of commits ?? [remote]) {
    if (commit && (await sha(handle, commit))) seen.push(commit)
  }
  const seenHere = seen.at(0)
  const seenThere = seen.at(-1)
  // What is committed here since a conflict resolves it.
  if (local && (await hasUnresolvedConflict(handle, target, branch, base))) seen.push(local)

  const theirs = remote ? await ownWorkSince(handle, remote, seen, base) : null
  // Whoever amends what was approved has made another commit of it.
  const without = async (tip: string | null, approved: string | undefined, before: string | null) =>
    approved && tip && !(await isAncestor(handle, approved, tip)) ? approved : (before ?? localRef(base))
  if (theirs?.own.length) {
    await gitOrThrow(handle, [
      'update-ref',
      remoteRef(branch),
      await without(remote, seenThere, theirs.before),
    ])
  }
  const ours = local ? await ownWorkSince(handle, local, seen, base) : null
  const [newest] = [...(ours?.own ?? []), ...(theirs?.own ?? [])]
  if (!newest) return null
  let place = `It stays out of ${base}`
  if (ours?.own.length) {
    const kept = await keepCommits(handle, localRef(branch), branch)
    if ((await currentBranch(handle)) === branch) await goTo(handle, kept ?? base)
    await gitOrThrow(handle, ['branch', '--force', branch, await without(local, seenHere, ours.before)])
    if (kept) place = `It’s on ${kept} in ${handle.display} now`
  }
  return `“${newest.subject}” on ${branch} wasn’t approved. ${place}.`
}

/** An older server forgets what an approval has seen, but not the computer where it was given. */
const wasApprovedHere = async (handle: CheckoutHandle, tip: string, base: string) =>
  (await gitOrThrow(handle, [
    'for-each-ref',
    `--merged=${tip}`,
    `--no-merged=${localRef(base)}`,
    APPROVED,
  ])) !== ''

/** Somebody may have resolved it on the base branch itself, here or for everybody. */
async function hasUnresolvedConflict(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
) {
  const conflict = conflictRef(target, branch)
  if (!(await hasRef(handle, conflict))) return false
  for (const side of [localRef, remoteRef]) {
    if ((await landingOf(handle, target, conflict, base, side)) === 'merged') return false
  }
  return true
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
  const found = await landingOf(handle, target, localRef(branch), base)
  // "Replaced" goes by the clocks of several computers.
  const isMissing =
    found === 'replaced' && isApproved && (await hasOtherDocuments(handle, target, branch, base))
  const landing = isMissing ? null : found
  if (!landing) {
    const paragraphs = mergeMessage(target, branch, base)
    const conflict = conflictRef(target, branch)
    const sha = await mergeBranch(handle, { branch, base, paragraphs, again: 'retry' }).catch(async error => {
      if (error instanceof GitError && error.isConflict) {
        await gitOrThrow(handle, ['update-ref', conflict, localRef(branch)])
      }
      throw error
    })
    await git(handle, ['update-ref', '-d', conflict])
    await logGitAction(runId, { action: 'merge', branch, base, sha })
  }
  if (local) return
  const pushed = await pushBase(handle, base, target.project)
  if (pushed) await logGitAction(runId, { action: 'push', branch: pushed })
  if (landing !== 'replaced' && (await repositories().getDefaults()).deleteBranchAfterMerge) {
    await deleteMerged(handle, branch, base)
  }
}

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
  const day = stage.gate.approvedAt?.slice(0, 10)
  return [
    `Merge stage ${stageLabel(stage)} into ${base}`,
    `Stage ${stageLabel(stage)} was approved in Plovin Arbenza${day ? ` on ${day}` : ''}; ${branch} carries its work.`,
    trailers(project, stage),
  ]
}
