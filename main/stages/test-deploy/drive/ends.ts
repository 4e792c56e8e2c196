// How a deployment ends. Its own result goes into the outbox before that of its run: what follows on a finished run needs the
// deployment's result.

import { releasesContainer } from '../../../../common/deployments'
import { newFailure } from '../../../core/result'
import { lookUpGiven } from '../../../deploy/host/given'
import { shownFiles, writtenOutside } from '../../../deploy/host/written'
import { cleanUp } from '../../../deploy/publish/clean-up'
import { environmentFact } from '../../../deploy/service'
import { keepChanges, undoChanges } from '../../../deploy/way-back/undo'
import { path } from '../../../session'
import type { Run } from '../../../session/records'
import type { Problem } from '../../common/deploying/journey'
import { showActivity } from '../../common/deploying/journey'
import { isOvertaken } from '../../common/deploying/ours'
import { closeFailedRun, putRun, tellSoon } from '../../common/runs'
import { QUITTING } from '../../common/work'
import { isHosted, phaseOfDeployment, putDeployment } from '../record/deployments'
import { store } from '../store'
import { partsOfNewest } from '../view/environment'
import type { Journey } from './context'
import { isMendable, reportFailure } from './report'
import { failSteps } from './steps'

function finishDeployment({ record, context }: Journey, result: 'succeeded' | 'failed'): void {
  const { id } = context.deployment
  const finishedAt = new Date().toISOString()
  const deployment = record.deployments.find(each => each.id === id)
  if (deployment) putDeployment(record, { ...deployment, result, finishedAt })
  store.post(record, { method: 'PATCH', path: path`/deployments/${id}`, body: { result, finishedAt } })
}

// ── It has passed ────────────────────────────────────────────────────────────────────────────────────────────────

export async function succeed(journey: Journey): Promise<void> {
  const { record, run, context } = journey
  const { id, route } = context.deployment
  if (!isHosted(route)) {
    showActivity(journey, 'Tidying up the test host…')
    const removed = await cleanUp(context)
    if (Object.values(removed).some(({ length }) => length)) {
      run.tell({ type: 'cleanup', deploymentId: id, ...removed })
    }
    if (releasesContainer(record.project.stages)) await logWhatWasGiven(journey)
  }

  await keepChanges(context)
  const { url, host, container, proxy, dns } = partsOfNewest(record)
  const place = { url, host, container, proxy: proxy?.value ?? null, dns: dns?.value ?? null }
  store.post(record, environmentFact(record.project.id, 'test', { ...place, health: 'healthy' }))
  finishDeployment(journey, 'succeeded')
  // Sent right behind the deployment's result, so that nobody finds one of them without the other.
  // A borrowed run isn't this deployment's own, and keeps its status.
  if (!run.isBorrowed) finishRun(journey)

  showActivity(journey, 'Telling the pipeline service…')
  await store.delivered(record, run.signal).catch(() => {})
  // A user who cancels now only stops waiting for a service that is away. If it does answer, it must hear of the result before
  // the stage is read again.
  if (run.signal.reason !== QUITTING) await tellSoon(store, record)
}

/**
 * Logs which variables and other settings the container was given, and which files it writes outside of volumes. The release needs
 * both, since it runs the version without its compose file. A failure here doesn't fail the deployment.
 */
async function logWhatWasGiven({ run, context }: Journey): Promise<void> {
  const { container } = context.plan
  const silentContext = { ...context, add: () => {} }
  try {
    const [given, files] = await Promise.all([
      lookUpGiven(silentContext, container),
      writtenOutside(silentContext, container),
    ])
    const stored = files.length ? shownFiles(files) : null
    run.tell({ type: 'given', deploymentId: context.deployment.id, given, stored })
  } catch (error) {
    console.error('[plovin] What a version was given can’t be told:', error)
  }
}

function finishRun({ record, run, context }: Journey): void {
  const finishedAt = new Date().toISOString()
  const durationMs = Date.parse(finishedAt) - Date.parse(run.run.startedAt ?? '')
  const deployment = record.deployments.find(({ id }) => id === context.deployment.id)
  const isPreview = Boolean(deployment && phaseOfDeployment(record, deployment))
  const change: Partial<Run> = {
    // A preview shows only a part of the product: the stage's gate mustn't open by itself for it.
    status: isPreview ? 'needs_review' : 'done',
    finishedAt,
    ...(Number.isFinite(durationMs) && { durationMs }),
  }
  putRun(record, { ...run.run, ...change, drive: null })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.run.id}`, body: change })
}

// ── It has failed ────────────────────────────────────────────────────────────────────────────────────────────────

/** The fields of a problem that no tool has caused. */
const BLAMELESS = { causes: [], toolId: null, unreachable: false }

const CANCELED: Problem = { ...BLAMELESS, message: 'Canceled', code: 'canceled' }

/** Without a problem, somebody has canceled the deployment. */
export async function fail(journey: Journey, problem = CANCELED): Promise<void> {
  const { record, run, mask } = journey
  const isCanceled = problem === CANCELED
  failSteps(journey, problem, { isCanceled })
  showActivity(journey, 'Putting back what was changed…')
  await putBack(journey)
  finishDeployment(journey, 'failed')
  if (run.isBorrowed) {
    await tellSoon(store, record)
    return
  }

  const code = isCanceled ? 'canceled' : codeOfFailure(journey, problem)
  if (code === 'deploy_failed') await reportFailure(journey, problem)
  await closeFailedRun(store, record, run.run, newFailure(code, mask(problem.message), problem.way))
}

/** "deploy_failed" can be mended by a change of the code: in a loop, the service sends the work back for it. */
const codeOfFailure = (journey: Journey, problem: Problem) =>
  isMendable(journey, problem) ? 'deploy_failed' : 'deploy_blocked'

/** Ends an interrupted deployment as failed, because another one takes its place. */
export function giveUp(journey: Journey): void {
  const problem = { ...BLAMELESS, message: 'Interrupted: another deployment followed.' }
  failSteps(journey, problem, { isCanceled: false })
  finishDeployment(journey, 'failed')
}

/** Undoes the deployment's changes, so that the address shows again what it showed before. Never throws. */
export async function putBack(journey: Journey): Promise<void> {
  const { run, context } = journey
  if (!context.plan.changes.length || (await isOvertaken(journey))) return
  const undone = await undoChanges(context)
  if (undone.length) run.tell({ type: 'undone', deploymentId: context.deployment.id, undone })
}
