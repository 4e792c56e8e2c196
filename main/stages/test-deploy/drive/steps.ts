// Runs the steps of a deployment, one after the other, beginning with the first that isn't done.

import type { DeployStep, DeployStepKey } from '../../../deploy/records'
import { STEP_FUNCTIONS } from '../../../deploy/step-functions'
import { StepError } from '../../../deploy/steps/errors'
import { CODE_STEPS, STEP_META } from '../../../deploy/steps/table'
import { markUnreachable, recordUse } from '../../../integrations'
import { path } from '../../../session'
import { putStep } from '../record/deployments'
import { store } from '../store'
import { type Journey, withStepLog } from './context'
import { mustBeOurs } from './ours'

const ROUTES = { docker: 'Docker', vercel: 'Vercel', github_actions: 'GitHub Actions' }

export async function runSteps(journey: Journey): Promise<void> {
  const { r, context } = journey
  const { id } = context.deployment
  const steps = r.deployments.find(each => each.id === id)?.steps ?? []
  const unknown = steps.find(({ key }) => !Object.hasOwn(STEP_META, key))
  if (unknown) {
    throw new StepError(
      `The deployment has a step this version of Plovin doesn’t know (${unknown.key}): update Plovin.`,
      [],
      { toolId: null },
    )
  }
  for (const { key, status } of steps)
    if (status !== 'succeeded' && status !== 'skipped') await runStep(journey, key)
}

async function runStep(journey: Journey, key: DeployStepKey): Promise<void> {
  const { r, run, context, mask } = journey
  const { id, route } = context.deployment
  await mustBeOurs(journey)
  const step = STEP_FUNCTIONS[route][key]
  if (!step) throw new StepError(`The ${ROUTES[route]} route has no step “${key}”.`, [], { toolId: null })
  if (r.working) r.working = { ...r.working, activity: `${STEP_META[key].label}…`, step: key }
  setStep(journey, key, 'running')
  store.emit(r)
  const { skipped, detail, fact, used } = await withStepLog(journey, key, async add => {
    try {
      return await step({ ...context, add })
    } catch (error) {
      if (run.signal.aborted) add('Canceled.', 'warn')
      else add(problemOf(error, key).message, 'error')
      throw error
    }
  })
  // From the end of the last step on, nothing can be canceled any more.
  if (key === r.deployments.find(each => each.id === id)?.steps.at(-1)?.key) run.signal.throwIfAborted()
  const ended = skipped ? 'skipped' : 'succeeded'
  setStep(journey, key, ended)
  run.tell({
    ...{ type: 'step', deploymentId: id, key, status: ended, detail: mask(detail) },
    fact: fact ? { ...fact, value: mask(fact.value) } : null,
  })
  if (used) void recordUse(STEP_META[key].toolId, { ok: true }, { force: true }).catch(() => {})
}

export interface Problem {
  message: string
  causes: readonly string[]
  /** The tool to blame; null: none is. */
  toolId: string | null
  unreachable: boolean
  latencyMs?: number
}

/** What went wrong with a step, or outside of all of them. */
export function problemOf(error: unknown, key: DeployStepKey | null): Problem {
  const { causes = [], failure = {} } = error instanceof StepError ? error : {}
  const {
    toolId = key && !CODE_STEPS.has(key) ? STEP_META[key].toolId : null,
    unreachable = false,
    latencyMs,
  } = failure
  const message = (error instanceof Error && error.message) || 'Unexpected error.'
  return { message, causes, toolId, unreachable, latencyMs }
}

/** Here at once, and in the service as soon as it can be reached. */
export function setStep(
  { r, context, mask }: Journey,
  key: DeployStepKey,
  status: DeployStep['status'],
  problem?: Pick<Problem, 'message' | 'causes'>,
): void {
  const { id } = context.deployment
  const now = new Date().toISOString()
  const error = problem ? mask(problem.message) : null
  const likelyCauses = problem?.causes.map(mask) ?? []
  const times = status === 'running' ? { startedAt: now, finishedAt: null } : { finishedAt: now }
  putStep(r, id, key, { status, ...times, error, likelyCauses })
  store.post(r, {
    method: 'PATCH',
    path: path`/deployments/${id}/steps/${key}`,
    body: { status, error, likelyCauses },
  })
}

/** The step that failed, and those behind it that nobody will do. */
export function failSteps(journey: Journey, problem: Problem, isCanceled: boolean): void {
  const { r, run, context } = journey
  const { id } = context.deployment
  const steps = r.deployments.find(each => each.id === id)?.steps ?? []
  const failed =
    steps.find(({ status }) => status === 'running') ?? steps.find(({ status }) => status === 'pending')
  if (failed) setStep(journey, failed.key, 'failed', problem)
  for (const { key, status } of steps.slice(failed ? steps.indexOf(failed) + 1 : steps.length))
    if (status === 'pending' || status === 'running') setStep(journey, key, 'skipped')
  if (isCanceled) {
    run.tell({ type: 'canceled', deploymentId: id })
    return
  }
  const { toolId, unreachable, message, latencyMs = 0 } = problem
  if (failed) {
    const failure = { toolId, unreachable }
    run.tell({ type: 'step', deploymentId: id, key: failed.key, status: 'failed', detail: null, failure })
  }
  if (unreachable && toolId) void markUnreachable(toolId, message, latencyMs).catch(() => {})
}
