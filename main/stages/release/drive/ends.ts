// Ends a release that has succeeded or failed. First its changes are made final or put back, and only then it counts as ended: when this is
// interrupted in between, the next start finds what is left to do.

import { isDeepStrictEqual } from 'node:util'
import { CONFIRM_WORD } from '../../../../common/deployments'
import { about, type Failure, newFailure } from '../../../core/result'
import { environmentFact } from '../../../deploy/service'
import { keepChanges, undoChanges } from '../../../deploy/way-back/undo'
import { isStageDone } from '../../../pipeline'
import { approveStage, getRun, patchRun, path } from '../../../session'
import type { Problem } from '../../common/deploying/journey'
import { showActivity } from '../../common/deploying/journey'
import { isOvertaken } from '../../common/deploying/ours'
import { CANCELED_BY_USER, closeFailedRun, completeRun, putRun, tellSoon } from '../../common/runs'
import { isMendable, reportFailure } from '../../test-deploy'
import { runStops, scheduleStop } from '../afterwards/stops/stops'
import type { Stage10Memory } from '../memory'
import { putDeployment } from '../record/deployments'
import { lastEvent } from '../record/fold'
import { remember } from '../record/index-file'
import { nameByNotes, nameOf } from '../record/versions'
import { store } from '../store'
import { type ChosenRelease, type Journey, noteUnfinished } from './context'
import { placeOf } from './place'
import { cancelSteps, failSteps } from './steps'

/** Notes how a release has ended, here and in the pipeline service. */
export function finishDeployment(record: Stage10Memory, id: string, result: 'succeeded' | 'failed'): void {
  const finishedAt = new Date().toISOString()
  const deployment = record.deployments.find(each => each.id === id)
  if (deployment) putDeployment(record, { ...deployment, result, finishedAt })
  // The number that its release notes give it, as "v1.5.0".
  const called = record.entries[id]?.called ?? undefined
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${id}`,
    body: { result, finishedAt, called },
  })
}

// ── It has passed ────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Ends a release that is live. `confirmed` says how the user has confirmed it: "by typing DEPLOY". Null: it is completed after an
 * interruption.
 */
export async function succeed(journey: Journey, confirmed: string | null): Promise<void> {
  const { record, run, context } = journey
  const { plan } = context
  showActivity(journey, 'Telling the pipeline service…')
  const deployment = record.deployments.find(({ id }) => id === context.deployment.id)
  await takeNumber(journey)
  if (deployment?.result !== 'succeeded') finishDeployment(record, context.deployment.id, 'succeeded')
  store.post(
    record,
    environmentFact(record.project.id, 'production', { ...placeOf(context.entry), health: 'healthy' }),
  )
  await keepChanges(context)

  // The container of the version before goes on running for a while, unless people went back because of it.
  const isRollback = context.mode === 'rollback'
  const replaced = plan.previous?.container !== plan.container ? plan.previous : null
  if (replaced) {
    const keepFor = deployment?.options?.keepOldContainer24h ? 'day' : 'hour'
    scheduleStop(record, replaced.container, isRollback ? 'none' : keepFor)
  }

  // A rollback only borrows the run of an earlier release, to tell of itself there: nothing is approved anew.
  const isApproved = run.isBorrowed || (await approve(journey, confirmed))
  await tellSoon(store, record)
  if (replaced && isRollback) {
    showActivity(journey, `Stopping ${replaced.version}…`)
    await runStops()
  }
  noteUnfinished(record, { isUnfinished: !isApproved })
}

/** Gives the release the number that its notes propose: they may have been drafted only while it went out. */
async function takeNumber({ record, context }: Journey): Promise<void> {
  const { entry, mode, savePlan } = context
  if (entry.called || entry.redeploy || mode === 'rollback') return
  entry.called = nameByNotes(record, entry.plan.version)
  if (entry.called) await savePlan()
}

/** Approves the stage for the person who has released. Answers whether the service knows it: otherwise it is tried again later. */
async function approve({ record, run, context }: Journey, confirmed: string | null): Promise<boolean> {
  const { project, stage } = record
  const { plan, mode } = context
  await completeRun(store, record, run.run, { costUsd: 0, outputs: [] })
  const summary =
    mode === 'redeploy'
      ? `Redeployed ${plan.version} to production with the current setup`
      : `Deployed ${plan.version} to production`
  const comment = confirmed ? `${summary} (confirmed ${confirmed}).` : `${summary}.`
  const approved = await approveStage(project.id, stage.number, { comment })
  if (approved.ok) record.stage = approved.data

  if (approved.ok || (await endRefusedRun(record, run.run.id, approved.error))) {
    putRun(record, { ...run.run, status: 'done' })
    return true
  }
  const { error } = approved
  record.error = about(
    error,
    `${nameOf(record, plan.version)} is live, but the stage couldn’t be approved: ${error.message}`,
  )
  return false
}

/** After an approval that had no success: whether the run is done all the same. */
async function endRefusedRun(record: Stage10Memory, runId: string, refusal: Failure): Promise<boolean> {
  // When somebody works on an earlier stage again, nothing can be approved. But this stage stays approved, and only its run has to end.
  const isStillApproved = refusal.code === 'gate_not_satisfied' && isStageDone(record.stage)
  // Otherwise the approval may have arrived, and only the answer got lost.
  const run = await (isStillApproved ? patchRun(runId, { status: 'done' }) : getRun(runId))
  return run.ok && run.data.status === 'done'
}

export const BY_TYPING = `by typing ${CONFIRM_WORD}`

// ── It has failed ────────────────────────────────────────────────────────────────────────────────────────────────

/** Ends a release that didn't come through. Without a problem, it was canceled. */
export async function fail(journey: Journey, problem?: Problem): Promise<void> {
  const { record, run, mask } = journey
  showActivity(journey, 'Putting production back…')
  // Visitors come first: writing down how it ended can wait.
  await putBack(journey)
  if (problem) failSteps(journey, problem)
  else cancelSteps(journey)
  finishDeployment(record, journey.context.deployment.id, 'failed')
  noteUnfinished(record, { isUnfinished: journey.context.plan.changes.length > 0 })

  if (run.isBorrowed) {
    await tellSoon(store, record)
    return
  }
  if (!problem) return closeFailedRun(store, record, run.run, CANCELED_BY_USER)
  const code = isMendable(journey, problem) ? 'deploy_failed' : 'deploy_blocked'
  if (code === 'deploy_failed') await reportFailure(journey, problem)
  await closeFailedRun(store, record, run.run, newFailure(code, mask(problem.message), problem.way))
}

/** Ends a release that was interrupted, and that nobody goes on with. */
export function giveUp(journey: Journey, message: string): void {
  failSteps(journey, { message, causes: [], toolId: null, unreachable: false })
  const { record, context } = journey
  finishDeployment(record, context.deployment.id, 'failed')
  noteUnfinished(record, { isUnfinished: context.plan.changes.length > 0 })
}

/**
 * Lets visitors see again what they saw before the release. What can't be put back now stays in the plan, and is tried again. Never throws.
 * `newest` is the release on whose behalf an earlier one is put back.
 */
export async function putBack(
  journey: Journey,
  newest: ChosenRelease['deployment'] = journey.context.deployment,
): Promise<void> {
  const { record, run, context } = journey
  const { plan, deployment, entry } = context
  const asNewest = { ...journey, context: { ...context, deployment: newest } }
  if (!plan.changes.length || (await isOvertaken(asNewest))) return

  const undone = await undoChanges(context)
  const lastUndone = lastEvent(record, 'undone', deployment.id)?.undone ?? []
  // A host may be away for days, and is tried every minute: the log needn't repeat that.
  if (!isDeepStrictEqual(undone, lastUndone)) {
    run.tell({ type: 'undone', deploymentId: deployment.id, undone })
  }
  try {
    remember(record, deployment.id, entry)
  } catch {
    // The log tells it as well.
  }
}
