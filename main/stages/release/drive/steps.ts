// Runs the steps of a release, one after the other, beginning with the first that isn't done.

import type { DeployStepKey } from '../../../deploy/records'
import { StepError } from '../../../deploy/steps/errors'
import { STEP_META } from '../../../deploy/steps/table'
import { markUnreachable, recordUse } from '../../../integrations'
import { endSteps, type Problem, setStep, stepsOf } from '../../common/deploying/journey'
import { mustBeOurs } from '../../common/deploying/ours'
import { RELEASE_STEPS } from '../routes'
import { store } from '../store'
import { stepLabel } from '../view/labels'
import { type Journey, withLog } from './context'

const isDone = ({ status }: { status: string }) => status === 'succeeded' || status === 'skipped'

export const isThrough = (journey: Pick<Journey, 'r' | 'context'>): boolean => {
  const steps = stepsOf(journey)
  return steps.length > 0 && steps.every(isDone)
}

export async function runSteps(journey: Journey): Promise<void> {
  for (const step of stepsOf(journey)) if (!isDone(step)) await runStep(journey, step.key)
}

async function runStep(journey: Journey, key: DeployStepKey): Promise<void> {
  const { r, run, context, mask } = journey
  const { id, route } = context.deployment
  await mustBeOurs(journey)
  const step = RELEASE_STEPS[route][key]
  if (!step) {
    const message = `The release has a step this version of Plovin doesn’t know (${key}): update Plovin.`
    throw new StepError(message, [], { toolId: null })
  }
  if (r.working) r.working = { ...r.working, activity: `${stepLabel(r, route, key)}…`, step: key }
  setStep(journey, key, 'running')
  store.emit(r)
  const { skipped, detail, used } = await withLog(journey, key, add => step({ ...context, add }))
  // From the end of the last step on, nothing can be canceled any more.
  if (key === stepsOf(journey).at(-1)?.key) run.signal.throwIfAborted()
  const status = skipped ? 'skipped' : 'succeeded'
  setStep(journey, key, status)
  run.tell({ type: 'step', deploymentId: id, key, status, detail: mask(detail) })
  if (used) void recordUse(STEP_META[key].toolId, { ok: true }, { force: true }).catch(() => {})
}

/** The step that failed, and those behind it that nobody will do. */
export function failSteps(journey: Journey, problem: Problem): void {
  const { run, context, mask } = journey
  const { id: deploymentId } = context.deployment
  const key = endSteps(journey, problem)
  const { toolId, unreachable, message, latencyMs = 0 } = problem
  if (key) run.tell({ type: 'step', deploymentId, key, status: 'failed', detail: mask(message) })
  if (unreachable && toolId) void markUnreachable(toolId, message, latencyMs).catch(() => {})
}

/** None has failed: the next try begins with the first. */
export function cancelSteps(journey: Journey): void {
  const { run, context } = journey
  const { id: deploymentId } = context.deployment
  for (const step of stepsOf(journey)) {
    if (isDone(step) || step.status === 'failed') continue
    setStep(journey, step.key, 'skipped')
    run.tell({ type: 'step', deploymentId, key: step.key, status: 'skipped', detail: 'Canceled' })
  }
  run.tell({ type: 'canceled', deploymentId })
}
