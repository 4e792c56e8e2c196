// Checks out a stage's branch, which is built on all that earlier stages were approved with.

import type { Env } from '../../core/platform'
import { approvedTip, placesOfTrials } from '../checkout/approved-base'
import { ensureNoConflicts, ensureNothingUnfinished } from '../checkout/must-be-idle'
import { moveOutOfTheWay } from '../checkout/out-of-the-way'
import { switchTo } from '../checkout/switch-to'
import { type BranchTips, tipsOf } from '../commands/branch-tips'
import { type ChangedFile, changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { isLeftOut, isTakenOff, keepAnyway, keepCommits } from '../commands/keep-commits'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { approved } from './approved'
import { withNewestProject } from './as-it-is-now'
import { mergeRemoteBranch } from './join-remote'
import { hasOnlyLateWork, landed, remoteLandingOf } from './landed'
import { keepDocuments } from './leave'
import { afterBaseWork } from './listeners'
import { mergeBaseInto } from './merge-base-into'
import { branchOf, isStageBranch } from './names'
import { note } from './notes'
import { pathsOf } from './paths'
import { prepareBase } from './prepare-base'
import type { StageTarget } from './records'
import { stageJob } from './stage-job'

interface EnterOptions {
  env?: Env
  onLine?: (text: string) => void
  runId?: string | null
  /** From now on, the stage has the folder to itself: work for other stages is done elsewhere. */
  take?: boolean
  /** Called with the name of a branch of the user's own that was checked out before. */
  onLeaving?: (branch: string) => void
}

/** Checks the branch out, and gives its name. When that fails, the thrown sentence is also in the stage's note. */
export async function enterStage(
  target: StageTarget,
  { env, onLine, runId, take, onLeaving }: EnterOptions = {},
): Promise<string> {
  const branch = await stageJob(
    target,
    async handle => {
      const previous = await currentBranch(handle)
      const entered = await enterLocked(handle, target, onLine)
      if (previous && previous !== entered && (await isUserBranch(target, previous))) onLeaving?.(previous)
      if (runId && previous !== entered) {
        const base = target.project.facts.branch
        await record(runId, { action: 'branch', branch: entered, base, sha: await sha(handle, 'HEAD') })
      }
      return entered
    },
    // `hurry`: the agent needn't wait until the screens have heard of the branch.
    { env, take, inFolder: true, hurry: true },
  )
  afterBaseWork(target.project.id)
  return branch
}

/** Whether the user has made this branch: it is neither the base branch nor one of a stage. */
export const isUserBranch = async ({ project }: StageTarget, branch: string): Promise<boolean> =>
  branch !== project.facts.branch && !(await isStageBranch(branch, project.stages))

/** Does what `enterStage` does, within a git job. Returns at once when the branch is checked out already. */
export async function enterLocked(
  handle: CheckoutHandle,
  requested: StageTarget,
  onLine: (text: string) => void = () => {},
): Promise<string> {
  const target = await withNewestProject(requested)
  const { stage, project } = target
  const [branch, current] = await Promise.all([branchOf(handle, target), currentBranch(handle)])
  if (branch === current && !approved(stage)) return branch

  await ensureNothingUnfinished(handle)
  const keptBranch = current ? null : await keepCommits(handle, 'HEAD')
  if (keptBranch) onLine(`git branch ${keptBranch}`)
  onLine('git fetch origin')
  // When that fails, the changes come along to the new branch.
  await keepDocuments(handle, project, current).catch(() => {})
  const paths = await pathsOf(handle, stage)
  // Both at the same time. Both have to end before anything else: git allows no second command beside one that writes.
  const [changes, fetching] = await Promise.allSettled([
    paths.length ? changedFiles(handle, paths) : [],
    fetch(handle),
  ])
  const unfinished = outcomeOf(changes)
  /** Why nothing could be fetched. Null: it went well. */
  const fetchProblem = outcomeOf(fetching)
  // Conflicts in other files are found when the branch is switched.
  if (unfinished.length) await ensureNoConflicts(handle)

  const tips = await tipsOf(handle, branch)
  const putBack = await setAside(handle, target, unfinished)
  let warning: string | null
  try {
    const { base, start, warning: baseWarning } = await prepareBase(handle, target)
    warning = baseWarning
    const approvedBase = (await approvedTip(handle, base)) ?? start
    const hasBranch = tips.local || tips.remote
    const isMergedAlready = hasBranch && (await hasOnlyLateWork(handle, target, tips, approvedBase))
    await switchToStage(handle, target, { branch, tips, base, start, approvedBase, onLine })
    // A branch that was merged before lacks all that was approved since.
    if (isMergedAlready) warning ??= await mergeBaseInto(handle, base, branch).then(() => null, messageOf)
  } finally {
    await putBack()
  }
  note(target, { error: warning ?? (fetchProblem && `Working offline: ${fetchProblem}`) })
  return branch
}

/** The value of a settled promise. Throws what it was rejected with. */
function outcomeOf<T>(settled: PromiseSettledResult<T>): T {
  if (settled.status === 'rejected') throw settled.reason
  return settled.value
}

/**
 * Moves the stage's unfinished files aside while branches are switched, so that they come along unchanged. Gives the
 * function that puts them back.
 */
async function setAside(
  handle: CheckoutHandle,
  target: StageTarget,
  files: ChangedFile[],
): Promise<() => Promise<void>> {
  if (!files.length) return async () => {}
  note(target, { busy: 'Switching to the stage’s branch…' })
  const putBack = await moveOutOfTheWay(handle, files)
  return async () => {
    await putBack()
    note(target, { busy: null })
  }
}

interface StageSwitch {
  branch: string
  tips: BranchTips
  base: string
  /** The commit with which new work begins. */
  start: string
  /** The last commit of the approved base branch. */
  approvedBase: string
  onLine: (text: string) => void
}

/**
 * Checks out the local branch if it has unmerged work, else the remote's, else a new one from the base branch. Commits
 * of an earlier round are kept on another branch.
 */
async function switchToStage(
  handle: CheckoutHandle,
  target: StageTarget,
  { branch, tips, base, start, approvedBase, onLine }: StageSwitch,
): Promise<void> {
  /**
   * How the work stands that ends with this commit. "open": it is still to be merged, though somebody may have tried it out.
   * "merged", "replaced": it has reached the base branch, or later work has in its place.
   */
  const stateOfWork = async (tip: string | null, findLanding = landed) => {
    if (!tip) return 'absent'
    const landing = await findLanding(handle, target, tip, approvedBase)
    const isGone = async () => (await isLeftOut(handle, tip)) || (await isTakenOff(handle, tip, start))
    if (landing === 'merged' && (await isGone())) return 'replaced'
    return landing === 'tried' ? 'open' : (landing ?? 'open')
  }
  const isSame = tips.local === tips.remote
  const local = await stateOfWork(tips.local)
  const remote = isSame ? local : await stateOfWork(tips.remote, remoteLandingOf)

  if (local === 'open') {
    onLine(`git switch ${branch}`)
    await switchTo(handle, [branch], branch)
    // Conflicts are reported when the branch is pushed.
    if (remote === 'open' && !isSame) await mergeRemoteBranch(handle, target, branch).catch(() => false)
    return
  }

  const startsAnew = remote !== 'open'
  const losing = [localRef(branch), ...(await placesOfTrials(handle, base))]
  // The remote's branch gets the new work, too.
  if (startsAnew) losing.push(remoteRef(branch))
  const replaced = [
    ...(local === 'replaced' && tips.local ? [tips.local] : []),
    ...(remote === 'replaced' && tips.remote && !isSame ? [tips.remote] : []),
  ]
  for (const tip of replaced) {
    // The remote's branch has it, and is the one to go on with.
    if (!startsAnew && (await isAncestor(handle, tip, remoteRef(branch)))) continue
    const wasTriedOut = await isAncestor(handle, tip, approvedBase)
    const keptBranch = wasTriedOut ? await keepAnyway(handle, tip) : await keepCommits(handle, tip, ...losing)
    if (keptBranch) onLine(`git branch ${keptBranch}`)
  }
  const startName = startsAnew ? base : `origin/${branch}`
  onLine(`git switch -C ${branch} ${startName}`)
  const from = startsAnew ? ['--no-track', start] : ['--track', remoteRef(branch)]
  await switchTo(handle, ['--force-create', branch, ...from], branch)
}
