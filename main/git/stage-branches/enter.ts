// Puts the checkout on a stage's branch, with everything that earlier stages were approved with below it.

import type { Env } from '../../core/platform'
import { ensureNoConflicts, ensureNothingUnfinished } from '../checkout/must-be-idle'
import { moveOutOfTheWay } from '../checkout/out-of-the-way'
import { switchTo } from '../checkout/switch-to'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { type ChangedFile, changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { keepCommits } from '../commands/keep-commits'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { logGitAction } from '../run-log'
import { isApproved } from './approved'
import { withNewestProject } from './as-it-is-now'
import { mergeRemoteBranch } from './join-remote'
import { hasOnlyLateWork, landingOf, remoteLandingOf, revertsOf } from './landed'
import { keepDocuments } from './leave'
import { afterBaseWork } from './listeners'
import { branchOf, isStageBranch } from './names'
import { note } from './notes'
import { pathsOf } from './paths'
import { mergeBase, prepareBase, undoReverts } from './prepare-base'
import type { StageTarget } from './records'
import { stageJob } from './stage-job'

interface EnterOptions {
  env?: Env
  onLine?: (text: string) => void
  runId?: string | null
  /** Keeps everybody else out of the folder from now on. */
  take?: boolean
  /** Told the name of a branch that somebody has made themselves, and was working on. */
  onLeaving?: (branch: string) => void
}

/** Gives the branch's name. Throws with a sentence for the user, which the stage's note has too. */
export async function enterStage(
  target: StageTarget,
  { env, onLine, runId, take, onLeaving }: EnterOptions = {},
): Promise<string> {
  const branch = await stageJob(
    target,
    async handle => {
      const before = await currentBranch(handle)
      const entered = await enterLocked(handle, target, onLine)
      if (before && before !== entered && (await isUserBranch(target, before))) onLeaving?.(before)
      if (runId && before !== entered) {
        const base = target.project.facts.branch
        await logGitAction(runId, { action: 'branch', branch: entered, base, sha: await sha(handle, 'HEAD') })
      }
      return entered
    },
    { env, take, inFolder: true, hurry: true },
  )
  afterBaseWork(target.project.id)
  return branch
}

export const isUserBranch = async ({ project }: StageTarget, branch: string): Promise<boolean> =>
  branch !== project.facts.branch && !(await isStageBranch(branch, project.stages))

/** The same inside a job. Costs next to nothing when the branch is checked out already. */
export async function enterLocked(
  handle: CheckoutHandle,
  asked: StageTarget,
  onLine: (text: string) => void = () => {},
): Promise<string> {
  const target = await withNewestProject(asked)
  const { stage, project } = target
  const [branch, current] = await Promise.all([branchOf(handle, target), currentBranch(handle)])
  if (branch === current && !isApproved(stage)) return branch
  await ensureNothingUnfinished(handle)
  const kept = current ? null : await keepCommits(handle, 'HEAD')
  if (kept) onLine(`git branch ${kept}`)
  onLine('git fetch origin')
  // Where that fails, the changes come along like any others.
  await keepDocuments(handle, project, current).catch(() => {})
  const paths = await pathsOf(handle, stage)
  // Side by side, and each to its end: git allows no second command in a repository that one has left behind.
  const [files, fetched] = await Promise.allSettled([
    paths.length ? changedFiles(handle, paths) : [],
    fetch(handle),
  ])
  const unfinished = outcomeOf(files)
  const offline = outcomeOf(fetched)
  // Without such files, switching finds the conflicts itself.
  if (unfinished.length) await ensureNoConflicts(handle)
  const [tips, baseTips] = await branchTips(handle, [branch, project.facts.branch])
  const putBack = await setAside(handle, target, unfinished)
  let warning: string | null
  try {
    const prepared = await prepareBase(handle, target, baseTips)
    warning = prepared.warning
    const { base } = prepared
    const late = tips && (tips.local || tips.remote) && (await hasOnlyLateWork(handle, target, tips, base))
    await switchToStage(handle, target, { branch, tips, base, onLine })
    // The branch goes on from where it was merged, and would lack all that was approved since.
    if (late) warning ??= await mergeBase(handle, base, branch).then(() => null, messageOf)
  } finally {
    await putBack()
  }
  note(target, { error: warning ?? (offline && `Working offline: ${offline}`) })
  return branch
}

function outcomeOf<T>(settled: PromiseSettledResult<T>): T {
  if (settled.status === 'rejected') throw settled.reason
  return settled.value
}

/** The stage's own files come along as they are, whatever the branches on the way say. */
async function setAside(handle: CheckoutHandle, target: StageTarget, files: ChangedFile[]) {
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
  tips: BranchTips | undefined
  base: string
  onLine: (text: string) => void
}

/** To the branch as it is open here, else on the remote, else made anew from the base branch. */
async function switchToStage(
  handle: CheckoutHandle,
  target: StageTarget,
  { branch, tips, base, onLine }: StageSwitch,
): Promise<void> {
  const landingOrOpen = async (tip?: string | null, find = landingOf) =>
    tip ? ((await find(handle, target, tip, base)) ?? 'open') : 'absent'
  const same = tips?.local === tips?.remote
  const local = await landingOrOpen(tips?.local)
  const remote = same ? local : await landingOrOpen(tips?.remote, remoteLandingOf)
  if (local === 'open') {
    onLine(`git switch ${branch}`)
    await switchTo(handle, [branch], branch)
    // What doesn't go together is told when the branch is pushed.
    if (remote === 'open' && !same) await mergeRemoteBranch(handle, target, branch).catch(() => false)
    return
  }
  const anew = remote !== 'open'
  const kept = local === 'replaced' ? await keepCommits(handle, localRef(branch), branch) : null
  if (kept) onLine(`git branch ${kept}`)
  onLine(`git switch -C ${branch} ${anew ? base : `origin/${branch}`}`)
  const start = anew ? ['--no-track', localRef(base)] : ['--track', remoteRef(branch)]
  const tip = anew && (tips?.local ?? tips?.remote)
  const reverts = tip ? await revertsOf(handle, target, tip, base) : []
  await switchTo(handle, ['--force-create', branch, ...start], branch)
  await undoReverts(handle, base, branch, reverts)
}
