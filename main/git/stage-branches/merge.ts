// Brings an approved stage onto the base branch.

import type { Env } from '../../core/platform'
import { resolveBase, syncBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { tipsOf } from '../commands/branch-tips'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { remoteRef } from '../commands/refs'
import { commitTree } from './commit-tree'
import { joinRemote } from './join-remote'
import { isSettled } from './landed'
import { afterBaseWork } from './listeners'
import { mergeInto } from './merge-into'
import { branchOf, message, stageSubject, trailers } from './names'
import { note } from './notes'
import { scopeOf } from './paths'
import { pushBranch } from './push-branch'
import type { RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface MergeOptions {
  env?: Env
  run?: RunRef | null
  /** Paths that stay uncommitted: what checks wrote. */
  leaveOut?: readonly string[]
}

/** Never fails: the stage’s note and the run’s log say how it went. */
export async function mergeStage(
  target: StageTarget,
  { env, run, leaveOut = [] }: MergeOptions = {},
): Promise<void> {
  const { project } = target
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, target)
    const offline = await fetch(handle)
    const tips = await tipsOf(handle, branch)
    if (!tips.local && !tips.remote) return
    await mustBeIdle(handle)
    if (!tips.local) await must(handle, ['branch', '--quiet', '--track', branch, remoteRef(branch)])
    const left = tips.current ? await commitLeftover(handle, target, run, leaveOut) : null
    const base = await resolveBase(handle, project.facts.branch)
    let unpushed: string | null = null
    if (offline || left || tips.local !== tips.remote) {
      await syncBase(handle, base)
      // Somebody else may have merged it already, from a newer state than this one.
      if (left || !(await isSettled(handle, target, tips, base))) {
        note(target, { busy: 'Pushing…' })
        await joinRemote(handle, target, branch)
        unpushed = await pushBranch(handle, target, branch)
      }
    }
    note(target, { busy: `Merging into ${base}…` })
    await mergeInto(handle, target, branch, base, { runId: run?.id })
    note(target, { busy: null, error: unpushed && `Couldn’t push ${branch}: ${unpushed}` })
  }
  // It changes branches: while anybody works in the folder, it goes on elsewhere.
  await stageJob(target, work, { env, by: undefined }).catch(() => {})
  afterBaseWork(project.id)
}

async function commitLeftover(
  handle: CheckoutHandle,
  target: StageTarget,
  run: RunRef | null | undefined,
  leaveOut: readonly string[],
): Promise<string | null> {
  const { project, stage } = target
  const text = message(`${stageSubject(stage)} as approved`, trailers(project, stage, run?.number))
  const scope = await scopeOf(handle, target)
  return commitTree(handle, text, { ...scope, leaveOut: [...(scope.leaveOut ?? []), ...leaveOut] })
}
