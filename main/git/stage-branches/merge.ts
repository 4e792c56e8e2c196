// Merges an approved stage into the base branch.

import type { Env } from '../../core/platform'
import { catchUp, resolveBase, syncBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { unapprovedCommits } from '../checkout/not-approved'
import { onBranch } from '../checkout/on-branch'
import { inSpareWorkTree, isSpareWorkTree } from '../checkout/spare-work-tree'
import { type BranchTips, tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { remoteMoved } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { codeOf } from './code'
import { type StageFile, writeAndCommit } from './commit'
import { commitTree } from './commit-tree'
import { mergeRemoteBranch } from './join-remote'
import { hasOnlyLateWork, isSettled, revertsOf } from './landed'
import { afterBaseWork } from './listeners'
import { leaveOwnWork, mergeInto } from './merge-into'
import { branchOf, joinParagraphs, stageSubject, trailers } from './names'
import { note } from './notes'
import { undoReverts } from './prepare-base'
import { publish } from './publish'
import { pushWithoutMerging } from './push-branch'
import type { RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface MergeOptions {
  env?: Env
  run?: RunRef | null
  /** The approved files. They reach the base branch with this content, whatever the stage's branch has. */
  files?: readonly StageFile[]
  /** The digest of the approved code. Other code isn't merged. */
  code?: string | null
}

/** Never fails: the stage’s note and the run’s log say how it went. Gives why it failed, or null. */
export async function mergeStage(
  target: StageTarget,
  { env, run, files = [], code }: MergeOptions = {},
): Promise<string | null> {
  const { project, stage, checkout } = target
  const textOf = (how: string) =>
    joinParagraphs(`${stageSubject(stage)} ${how}`, trailers(project, stage, run?.number))

  const work = async (handle: CheckoutHandle, offline: string | null): Promise<void> => {
    const branch = await branchOf(handle, target)
    const base = await resolveBase(handle, project.facts.branch)
    const current = await currentBranch(handle)
    // The user is at work on another branch. Switching it would have them go on with their work on the base branch.
    if (handle.dir === checkout.path && current && current !== branch && current !== base) {
      return inSpareWorkTree(handle, place => work(place, offline))
    }

    const tips = await tipsOf(handle, branch)
    // The branch was merged and deleted.
    if (!tips.local && !tips.remote) return publish(handle, target, base)
    // The branch was merged, and has only newer commits that nobody has approved. Then only approved files are left to
    // merge.
    const isMergedAlready = await hasOnlyLateWork(handle, target, tips, base)
    if (isMergedAlready && !files.length) return publish(handle, target, base)

    await mustBeIdle(handle)
    const ownWorkNotice = await leaveOwnWork(handle, target, branch, base)
    if (ownWorkNotice) {
      handle.notices.push(ownWorkNotice)
      // The branch has changed, so everything is looked at again.
      return work(handle, offline)
    }
    if (files.length && (await hasFiles(handle, base, files))) {
      await syncBase(handle, base)
      // Somebody else has merged them.
      if (isMergedAlready || (await isSettled(handle, target, tips, base))) return catchUp(handle, branch)
    }
    if (!tips.local) {
      const start = isMergedAlready
        ? ['--no-track', branch, localRef(base)]
        : ['--track', branch, remoteRef(branch)]
      await must(handle, ['branch', '--quiet', ...start])
    }

    const merge: ApprovedMerge = { target, branch, base, tips, files, code, textOf }
    await ensureApprovedCode(handle, merge)
    const written = files.length ? await writeApprovedFiles(handle, merge) : null
    const reverts = await revertsOf(handle, target, localRef(branch), base)
    if (reverts.length) {
      await onBranch(handle, branch, place => undoReverts(place, base, branch, reverts))
    }

    const mayNeedPush = offline || written || tips.local !== tips.remote
    const pushError = !isMergedAlready && mayNeedPush ? await pushApproved(handle, merge, !!written) : null

    note(target, { busy: `Merging into ${base}…` })
    await mergeInto(handle, target, branch, base, { runId: run?.id, isApproved: true })
    note(target, { busy: null, error: pushError && `Couldn’t push ${branch}: ${pushError}` })
  }

  const job = async (handle: CheckoutHandle) => work(handle, await fetch(handle))
  // Without `by`, the merge runs in a spare work tree while anybody has the folder, also this stage: it switches branches.
  const failure = await stageJob(target, job, { env, by: undefined }).then(() => null, messageOf)
  afterBaseWork(project.id)
  return failure
}

interface ApprovedMerge extends Pick<MergeOptions, 'code'> {
  target: StageTarget
  branch: string
  base: string
  /** Where the branch ended before the merge began. */
  tips: BranchTips
  files: readonly StageFile[]
  /** A commit's message: the stage's name, and then `how`, as "as approved". */
  textOf: (how: string) => string
}

/** Throws when the stage was approved with other code than its branch has by now. */
async function ensureApprovedCode(
  handle: CheckoutHandle,
  { target, branch, tips, base, code }: ApprovedMerge,
): Promise<void> {
  if (!code || (await isSettled(handle, target, tips, base))) return
  await onBranch(handle, branch, place => mergeRemoteBranch(place, target, branch))
  if ((await codeOf(handle, target, localRef(branch))) === code) return
  throw new GitError(
    `${branch} isn’t what was approved anymore. Look at it, then retry to merge it as it is.`,
  )
}

/**
 * Writes the approved files on the stage's branch. What the user has written into them stays in its history. Gives the
 * commit, or null when the branch has them already.
 */
const writeApprovedFiles = (
  handle: CheckoutHandle,
  { branch, files, textOf }: ApprovedMerge,
): Promise<string | null> =>
  onBranch(handle, branch, async place => {
    const paths = files.map(({ path }) => path)
    const isInFolder = !isSpareWorkTree(place)
    const kept = isInFolder && (await commitTree(place, textOf('as it was in the checkout'), { paths }))
    return (await writeAndCommit(place, textOf('as approved'), files)) ?? (kept || null)
  })

/** Pushes the stage's branch, unless somebody else has merged it already. Gives why that was refused, or null. */
async function pushApproved(
  handle: CheckoutHandle,
  merge: ApprovedMerge,
  hasNewCommit: boolean,
): Promise<string | null> {
  const { target, branch, base, tips, files } = merge
  await syncBase(handle, base)
  if (!hasNewCommit && (await isSettled(handle, target, tips, base))) return null

  note(target, { busy: 'Pushing…' })
  const approvedPaths = files.map(({ path }) => path)
  // Merging what others have pushed may have changed the approved files line by line.
  if ((await mergeRemoteBranch(handle, target, branch, approvedPaths)) && files.length) {
    await writeApprovedFiles(handle, merge)
  }
  // The branch has the base branch's commits from when it was made. With unapproved ones among them, it isn't pushed.
  const hasUnapproved = (await unapprovedCommits(handle, base, target.project)).length > 0
  const refused = hasUnapproved ? null : await pushWithoutMerging(handle, target, branch)
  // Commits that others have pushed in this moment weren't approved. They stay on the remote's branch.
  return refused && !remoteMoved(refused) ? refused : null
}

/** Whether the base branch has these files with the same content. */
async function hasFiles(handle: CheckoutHandle, base: string, files: readonly StageFile[]): Promise<boolean> {
  const { local, remote } = await tipsOf(handle, base)
  const comparisons = files.map(async ({ path, content }) => {
    const { code, stdout } = await git(handle, ['cat-file', 'blob', `${remote ?? local}:${path}`])
    return code === 0 && stdout === content
  })
  return (await Promise.all(comparisons)).every(Boolean)
}
