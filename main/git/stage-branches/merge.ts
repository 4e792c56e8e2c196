// Brings an approved stage onto the base branch.

import type { Env } from '../../core/platform'
import { catchUp, resolveBase, syncBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { unapprovedCommits } from '../checkout/not-approved'
import { inSpareWorkTree } from '../checkout/spare-work-tree'
import { goTo } from '../checkout/switch-to'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { remoteMoved } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { commitIfUnchanged } from './code'
import { type StageFile, writeAndCommit } from './commit'
import { commitTree } from './commit-tree'
import { mergeRemoteBranch } from './join-remote'
import { hasOnlyLateWork, isSettled, revertsOf } from './landed'
import { afterBaseWork } from './listeners'
import { leaveOwnWork, mergeInto } from './merge-into'
import { branchOf, joinParagraphs, stageSubject, trailers } from './names'
import { note } from './notes'
import { isNamedOnly, scopeOf } from './paths'
import { undoReverts } from './prepare-base'
import { publish } from './publish'
import { pushWithoutMerging } from './push-branch'
import type { RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface MergeOptions {
  env?: Env
  run?: RunRef | null
  /** As they were approved: they reach the base branch like this, whatever the stage's branch has. */
  files?: readonly StageFile[]
  /** The state of the code that was approved: no other one is merged. */
  code?: string | null
}

/** Never fails: the stage’s note and the run’s log say how it went. Gives the reason when it didn’t work. */
export async function mergeStage(
  target: StageTarget,
  { env, run, files = [], code }: MergeOptions = {},
): Promise<string | null> {
  const { project, stage, checkout } = target
  const work = async (handle: CheckoutHandle, offline: string | null): Promise<void> => {
    const branch = await branchOf(handle, target)
    const base = await resolveBase(handle, project.facts.branch)
    const current = await currentBranch(handle)
    // The user is at work on another branch, and would go on with it on the base branch without noticing.
    if (handle.dir === checkout.path && current && current !== branch && current !== base) {
      return inSpareWorkTree(handle, place => work(place, offline))
    }
    const tips = await tipsOf(handle, branch)
    // Its branch may be gone since it was merged.
    if (!tips.local && !tips.remote) return publish(handle, target, base)
    // The approved files alone are left to merge then.
    const late = await hasOnlyLateWork(handle, target, tips, base)
    if (late && !files.length) return publish(handle, target, base)
    await mustBeIdle(handle)
    const apart = await leaveOwnWork(handle, target, branch, base)
    if (apart) {
      handle.notices.push(apart)
      return work(handle, offline)
    }
    if (files.length && (await hasFiles(handle, base, files))) {
      await syncBase(handle, base)
      // Somebody else has brought it there.
      if (late || (await isSettled(handle, target, tips, base))) return catchUp(handle, branch)
    }
    if (!tips.local) {
      const start = late ? ['--no-track', branch, localRef(base)] : ['--track', branch, remoteRef(branch)]
      await gitOrThrow(handle, ['branch', '--quiet', ...start])
    }
    const text = (how: string) =>
      joinParagraphs(`${stageSubject(stage)} ${how}`, trailers(project, stage, run?.number))
    // First, so that what the user has written into an approved file stays in the branch's history.
    const how = files.length ? 'as it was in the checkout' : 'as approved'
    const isAll = tips.current && !isNamedOnly(stage)
    const rest = isAll
      ? await commitTree(handle, text(how), await scopeOf(handle, target))
      : code && !(await isSettled(handle, target, tips, base))
        ? await commitApproved(handle, target, code, text('as approved'))
        : null
    const brought = files.length
      ? await onBranch(handle, target, branch, it => writeAndCommit(it, text('as approved'), files))
      : null
    const reverts = await revertsOf(handle, target, localRef(branch), base)
    if (reverts.length) await onBranch(handle, target, branch, it => undoReverts(it, base, branch, reverts))
    const left = brought ?? rest
    let unpushed: string | null = null
    if (!late && (offline || left || tips.local !== tips.remote)) {
      await syncBase(handle, base)
      // Somebody else may have merged it already, from a newer state than this one.
      if (left || !(await isSettled(handle, target, tips, base))) {
        note(target, { busy: 'Pushing…' })
        const approved = files.map(({ path }) => path)
        // What came with it may have changed them line by line.
        if ((await mergeRemoteBranch(handle, target, branch, approved)) && files.length) {
          await onBranch(handle, target, branch, it => writeAndCommit(it, text('as approved'), files))
        }
        // The branch has what stood on the base branch when it was made, and others would take that for approved.
        const isShown = !(await unapprovedCommits(handle, base, project)).length
        const refused = isShown ? await pushWithoutMerging(handle, target, branch) : null
        // What others have pushed there in this very moment wasn't approved: it stays on the branch.
        unpushed = refused && !remoteMoved(refused) ? refused : null
      }
    }
    note(target, { busy: `Merging into ${base}…` })
    await mergeInto(handle, target, branch, base, { runId: run?.id, isApproved: true })
    note(target, { busy: null, error: unpushed && `Couldn’t push ${branch}: ${unpushed}` })
  }
  // A merge changes branches: while anybody works in the folder, it goes on elsewhere.
  const job = async (handle: CheckoutHandle) => work(handle, await fetch(handle))
  const failure = await stageJob(target, job, { env, by: undefined }).then(() => null, messageOf)
  afterBaseWork(project.id)
  return failure
}

async function commitApproved(
  handle: CheckoutHandle,
  target: StageTarget,
  code: string,
  text: string,
): Promise<string | null> {
  const { committedCode: committed, commit } = await commitIfUnchanged(handle, target, code, text)
  if (committed === code) return commit
  const branch = await branchOf(handle, target)
  throw new GitError(
    `${branch} isn’t what was approved anymore. Look at it, then retry to merge it as it is.`,
  )
}

async function hasFiles(handle: CheckoutHandle, base: string, files: readonly StageFile[]): Promise<boolean> {
  const { local, remote } = await tipsOf(handle, base)
  const same = files.map(async ({ path, content }) => {
    const { code, stdout } = await git(handle, ['cat-file', 'blob', `${remote ?? local}:${path}`])
    return code === 0 && stdout === content
  })
  return (await Promise.all(same)).every(Boolean)
}

/** Where the branch is checked out, and beside the folder when it isn't there. */
async function onBranch<T>(
  handle: CheckoutHandle,
  { checkout }: StageTarget,
  branch: string,
  work: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  if ((await currentBranch(handle)) === branch) return work(handle)
  const there = async (place: CheckoutHandle) => {
    await goTo(place, branch)
    return work(place)
  }
  return handle.dir === checkout.path ? inSpareWorkTree(handle, there) : there(handle)
}
