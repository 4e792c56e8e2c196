// How a deployment ends. Its own result is sent before that of its run, which others build on, and both until they are taken.

import { releasesContainer } from '../../../../common/deployments'
import { newFailure } from '../../../core/result'
import { wasGiven } from '../../../deploy/host/given'
import { shownFiles, writtenOutside } from '../../../deploy/host/written'
import { cleanUp } from '../../../deploy/publish/clean-up'
import { environmentFact } from '../../../deploy/service'
import { keepChanges, undoChanges } from '../../../deploy/way-back/undo'
import { path } from '../../../session'
import type { Run } from '../../../session/records'
import type { Problem } from '../../common/deploying/journey'
import { say } from '../../common/deploying/journey'
import { isOvertaken } from '../../common/deploying/ours'
import { close, put, tellSoon } from '../../common/runs'
import { QUITTING } from '../../common/work'
import { isHosted, phaseOfDeployment, putDeployment } from '../record/deployments'
import { store } from '../store'
import { madeBy } from '../view/environment'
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
    say(journey, 'Tidying up the test host…')
    const done = await cleanUp(context)
    if (Object.values(done).some(({ length }) => length)) {
      run.tell({ type: 'cleanup', deploymentId: id, ...done })
    }
    if (releasesContainer(record.project.stages)) await noteGiven(journey)
  }
  await keepChanges(context)
  const { url, host, container, proxy, dns } = madeBy(record)
  const place = { url, host, container, proxy: proxy?.value ?? null, dns: dns?.value ?? null }
  store.post(record, environmentFact(record.project.id, 'test', { ...place, health: 'healthy' }))
  finishDeployment(journey, 'succeeded')
  // Together with it: whoever finds the one finds the other.
  if (!run.isBorrowed) finishRun(journey)
  say(journey, 'Telling the pipeline service…')
  await store.delivered(record, run.signal).catch(() => {})
  // Who cancels now only ends the waiting for a service that is away. One that is there must not be asked before it knows.
  if (run.signal.reason !== QUITTING) await tellSoon(store, record)
}

/** For the release, which runs the version without its compose file. Where that can't be told, nobody is kept waiting. */
async function noteGiven({ run, context }: Journey): Promise<void> {
  const { container } = context.plan
  const silent = { ...context, add: () => {} }
  try {
    const [given, files] = await Promise.all([wasGiven(silent, container), writtenOutside(silent, container)])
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
  // No gate may open by itself for a part of the product.
  const isPreview = deployment && phaseOfDeployment(record, deployment)
  const change: Partial<Run> = {
    status: isPreview ? 'needs_review' : 'done',
    finishedAt,
    ...(Number.isFinite(durationMs) && { durationMs }),
  }
  put(record, { ...run.run, ...change, drive: null })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.run.id}`, body: change })
}

// ── It has failed ────────────────────────────────────────────────────────────────────────────────────────────────

const BLAMELESS = { causes: [], toolId: null, unreachable: false }

const CANCELED: Problem = { ...BLAMELESS, message: 'Canceled', code: 'canceled' }

export async function fail(journey: Journey, problem = CANCELED): Promise<void> {
  const { record, run, mask } = journey
  const isCanceled = problem === CANCELED
  failSteps(journey, problem, isCanceled)
  say(journey, 'Putting back what was changed…')
  await putBack(journey)
  finishDeployment(journey, 'failed')
  if (run.isBorrowed) {
    await tellSoon(store, record)
    return
  }
  const code = isCanceled ? 'canceled' : isMendable(journey, problem) ? 'deploy_failed' : 'deploy_blocked'
  if (code === 'deploy_failed') await reportFailure(journey, problem)
  await close(store, record, run.run, newFailure(code, mask(problem.message), problem.way))
}

/** For one that was cut off, and that nobody goes on with. */
export function giveUp(journey: Journey): void {
  failSteps(journey, { ...BLAMELESS, message: 'Interrupted: another deployment followed.' }, false)
  finishDeployment(journey, 'failed')
}

/** What the address showed before, it shows again. Never throws. */
export async function putBack(journey: Journey): Promise<void> {
  const { run, context } = journey
  if (!context.plan.changes.length || (await isOvertaken(journey))) return
  const undone = await undoChanges(context)
  if (undone.length) run.tell({ type: 'undone', deploymentId: context.deployment.id, undone })
}
