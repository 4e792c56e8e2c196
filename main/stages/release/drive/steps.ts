// Runs the steps of a release, one after the other, beginning with the first that isn't done.

import type { DeployStepKey } from '../../../deploy/records'
import { StepError } from '../../../deploy/steps/errors'
import { type Problem, setStep, stepsOf } from '../../common/deploying/journey'
import { failSteps as failAnySteps, runStep as runAnyStep } from '../../common/deploying/steps'
import { stepChunks } from '../record/log'
import { RELEASE_STEPS } from '../routes'
import { store } from '../store'
import { stepLabel } from '../view/labels'
import type { Journey } from './context'

const isDone = ({ status }: { status: string }) => status === 'succeeded' || status === 'skipped'

export function isEveryStepDone(journey: Pick<Journey, 'record' | 'context'>): boolean {
  const steps = stepsOf(journey)
  return steps.length > 0 && steps.every(isDone)
}

export async function runSteps(journey: Journey): Promise<void> {
  for (const step of stepsOf(journey)) {
    if (!isDone(step)) await runStep(journey, step.key)
  }
}

async function runStep(journey: Journey, key: DeployStepKey): Promise<void> {
  const { record, run, context } = journey
  const { id, route } = context.deployment
  const step = RELEASE_STEPS[route][key]
  if (!step) {
    const message = `The release has a step this version of Plovin doesn’t know (${key}): update Plovin.`
    throw new StepError(message, [], { toolId: null })
  }
  const { status, detail } = await runAnyStep(journey, key, {
    label: stepLabel(record, route, key),
    work: add => step({ ...context, add }),
    write: lines => store.log(record, run.run, stepChunks(key, id, lines)),
  })
  run.tell({ type: 'step', deploymentId: id, key, status, detail })
}

const NOT_RUN = 'Not run: an earlier step failed'

/** Marks the step that has failed, and as skipped all those behind it. */
export function failSteps(journey: Journey, problem: Problem): void {
  const { run, context, mask } = journey
  const { id: deploymentId } = context.deployment
  const openSteps = stepsOf(journey).filter(step => !isDone(step))
  const failed = failAnySteps(journey, problem)
  for (const { key } of openSteps) {
    const isFailed = key === failed
    const detail = isFailed ? mask(problem.message) : NOT_RUN
    // What the step has begun may go on without us, as a workflow on GitHub: then nobody has seen its end.
    const isCut = isFailed && problem.goesOn
    const status = isFailed ? 'failed' : 'skipped'
    run.tell({ type: 'step', deploymentId, key, status, detail, ...(isCut && { isCut }) })
  }
}

/** Marks all open steps as skipped, but for one that has failed. Where none has, the next attempt begins with the first. */
export function cancelSteps(journey: Journey): void {
  const { run, context } = journey
  const { id: deploymentId } = context.deployment
  for (const step of stepsOf(journey)) {
    if (isDone(step) || step.status === 'failed') continue
    setStep(journey, step.key, 'skipped')
    run.tell({
      type: 'step',
      deploymentId,
      key: step.key,
      status: 'skipped',
      detail: 'Canceled',
      isCut: true,
    })
  }
  run.tell({ type: 'canceled', deploymentId })
}
