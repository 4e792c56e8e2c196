// Brings an approved stage onto the base branch.

import type { Env } from '../../core/platform'
import { catchUp, resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { tipsOf } from '../commands/branch-tips'
import { dirty } from '../commands/dirty'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { remoteRef } from '../commands/refs'
import { commitTree } from './commit-tree'
import { afterBaseWork } from './listeners'
import { mergeInto } from './merge-into'
import { branchOf, message, stageSubject, trailers } from './names'
import { note } from './notes'
import { pushStage } from './push-stage'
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
  const { project, stage } = target
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, stage)
    const offline = await fetch(handle)
    const tips = await tipsOf(handle, branch)
    if (!tips.local && !tips.remote) return
    await mustBeIdle(handle)
    if (!tips.local) await must(handle, ['branch', '--quiet', '--track', branch, remoteRef(branch)])
    if (!offline) await catchUp(handle, branch)
    const left =
      tips.current && (await dirty(handle)) ? await commitLeftover(handle, target, run, leaveOut) : null
    note(target, { busy: 'Pushing…' })
    const level = !offline && !left && tips.local === tips.remote
    const unpushed = level ? null : await pushStage(handle, target, branch)
    const base = await resolveBase(handle, project.facts.branch)
    note(target, { busy: `Merging into ${base}…` })
    await mergeInto(handle, target, branch, base, { runId: run?.id })
    note(target, { busy: null, error: unpushed && `Couldn’t push ${branch}: ${unpushed}` })
  }
  // It changes branches: while anybody works in the folder, it goes on elsewhere.
  await stageJob(target, work, { env, by: undefined }).catch(() => {})
  afterBaseWork(project.id)
}

function commitLeftover(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  run: RunRef | null | undefined,
  leaveOut: readonly string[],
) {
  const text = message(`${stageSubject(stage)} as approved`, trailers(project, stage, run?.number))
  return commitTree(handle, text, { leaveOut })
}
