// How a release ends. What it has changed is kept or put back first, and only then said to be over: whoever finds it cut off in
// between knows what is left to do.

import { isDeepStrictEqual } from 'node:util'
import { CONFIRM_WORD } from '../../../../common/deployments'
import { about, newFailure } from '../../../core/result'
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
import { type Journey, noteUnfinished, type Released } from './context'
import { placeOf } from './place'
import { cancelSteps, failSteps } from './steps'

export function finishDeployment(record: Stage10Memory, id: string, result: 'succeeded' | 'failed'): void {
  const finishedAt = new Date().toISOString()
  const deployment = record.deployments.find(each => each.id === id)
  if (deployment) putDeployment(record, { ...deployment, result, finishedAt })
  const called = record.entries[id]?.called ?? undefined
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${id}`,
    body: { result, finishedAt, called },
  })
}

// ── It has passed ────────────────────────────────────────────────────────────────────────────────────────────────

/** `confirmed`: how its user has said so, "by typing DEPLOY". */
export async function succeed(journey: Journey, confirmed: string | null): Promise<void> {
  const { record, run, context } = journey
  const { plan } = context
  showActivity(journey, 'Telling the pipeline service…')
  const known = record.deployments.find(({ id }) => id === context.deployment.id)
  await takeNumber(journey)
  if (known?.result !== 'succeeded') finishDeployment(record, context.deployment.id, 'succeeded')
  store.post(
    record,
    environmentFact(record.project.id, 'production', { ...placeOf(context.entry), health: 'healthy' }),
  )
  await keepChanges(context)
  const isBack = context.mode === 'rollback'
  const left = plan.previous?.container !== plan.container ? plan.previous : null
  if (left) {
    const kept = known?.options?.keepOldContainer24h ? 'day' : 'hour'
    scheduleStop(record, left.container, isBack ? 'none' : kept)
  }
  const isSaid = run.isBorrowed || (await approve(journey, confirmed))
  await tellSoon(store, record)
  if (left && isBack) {
    showActivity(journey, `Stopping ${left.version}…`)
    await runStops()
  }
  noteUnfinished(record, !isSaid)
}

/** A release's notes may have been drafted only while it went out. */
async function takeNumber({ record, context }: Journey): Promise<void> {
  const { entry, mode, savePlan } = context
  if (entry.called || entry.redeploy || mode === 'rollback') return
  entry.called = nameByNotes(record, entry.plan.version)
  if (entry.called) await savePlan()
}

async function approve({ record, run, context }: Journey, confirmed: string | null): Promise<boolean> {
  const { project, stage } = record
  const { plan, mode } = context
  await completeRun(store, record, run.run, { costUsd: 0, outputs: [] })
  const what =
    mode === 'redeploy'
      ? `Redeployed ${plan.version} to production with the current setup`
      : `Deployed ${plan.version} to production`
  const comment = confirmed ? `${what} (confirmed ${confirmed}).` : `${what}.`
  const approved = await approveStage(project.id, stage.number, { comment })
  if (approved.ok) record.stage = approved.data
  // Somebody is at an earlier stage again. This one stays approved meanwhile, and only the run has to end.
  const isKept = !approved.ok && approved.error.code === 'gate_not_satisfied' && isStageDone(record.stage)
  // Otherwise only its answer may have got lost.
  const told = approved.ok
    ? null
    : await (isKept ? patchRun(run.run.id, { status: 'done' }) : getRun(run.run.id))
  const isSaid = approved.ok || (told?.ok === true && told.data.status === 'done')
  if (isSaid) {
    putRun(record, { ...run.run, status: 'done' })
  } else {
    const { error } = approved
    record.error = about(
      error,
      `${nameOf(record, plan.version)} is live, but the stage couldn’t be approved: ${error.message}`,
    )
  }
  return isSaid
}

export const BY_TYPING = `by typing ${CONFIRM_WORD}`

// ── It has failed ────────────────────────────────────────────────────────────────────────────────────────────────

/** Without a problem, it was canceled. */
export async function fail(journey: Journey, problem?: Problem): Promise<void> {
  const { record, run, mask } = journey
  showActivity(journey, 'Putting production back…')
  // Visitors come first: the record of it can wait.
  await putBack(journey)
  if (problem) failSteps(journey, problem)
  else cancelSteps(journey)
  finishDeployment(record, journey.context.deployment.id, 'failed')
  noteUnfinished(record, journey.context.plan.changes.length > 0)
  if (run.isBorrowed) {
    await tellSoon(store, record)
    return
  }
  if (!problem) return closeFailedRun(store, record, run.run, CANCELED_BY_USER)
  const code = isMendable(journey, problem) ? 'deploy_failed' : 'deploy_blocked'
  if (code === 'deploy_failed') await reportFailure(journey, problem)
  await closeFailedRun(store, record, run.run, newFailure(code, mask(problem.message), problem.way))
}

/** For one that was cut off, and that nobody goes on with. */
export function giveUp(journey: Journey, message: string): void {
  failSteps(journey, { message, causes: [], toolId: null, unreachable: false })
  const { record, context } = journey
  finishDeployment(record, context.deployment.id, 'failed')
  noteUnfinished(record, context.plan.changes.length > 0)
}

/**
 * What visitors saw before, they see again; what can't be put back now is tried again. Never throws. `newest`: the release that does it
 * for an earlier one.
 */
export async function putBack(journey: Journey, newest: Released['deployment'] = journey.context.deployment) {
  const { record, run, context } = journey
  const { plan, deployment, entry } = context
  const asNewest = { ...journey, context: { ...context, deployment: newest } }
  if (plan.changes.length && !(await isOvertaken(asNewest))) {
    const undone = await undoChanges(context)
    const told = lastEvent(record, 'undone', deployment.id)?.undone ?? []
    // A host may be away for days, and is tried every minute.
    if (!isDeepStrictEqual(undone, told)) run.tell({ type: 'undone', deploymentId: deployment.id, undone })
    try {
      remember(record, deployment.id, entry)
    } catch {
      // The log tells it as well.
    }
  }
}
