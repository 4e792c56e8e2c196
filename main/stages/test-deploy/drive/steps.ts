// Runs the steps of a deployment one after the other, and leaves out those that are done.

import type { DeployStepKey } from '../../../deploy/records'
import { STEP_FUNCTIONS } from '../../../deploy/step-functions'
import { StepError } from '../../../deploy/steps/errors'
import { STEP_META } from '../../../deploy/steps/table'
import { type Problem, stepsOf } from '../../common/deploying/journey'
import { failSteps as failAnySteps, runStep as runAnyStep } from '../../common/deploying/steps'
import { stepChunks, stepKey } from '../record/log'
import { store } from '../store'
import type { Journey } from './context'

const ROUTE_NAMES = { docker: 'Docker', vercel: 'Vercel', github_actions: 'GitHub Actions' }

export async function runSteps(journey: Journey): Promise<void> {
  const steps = stepsOf(journey)
  const unknown = steps.find(({ key }) => !Object.hasOwn(STEP_META, key))
  if (unknown) {
    // `toolId: null`: no tool is to blame, as for the other error below.
    throw new StepError(
      `The deployment has a step this version of Plovin doesn’t know (${unknown.key}): update Plovin.`,
      [],
      { toolId: null },
    )
  }
  for (const { key, status } of steps) {
    if (status !== 'succeeded' && status !== 'skipped') await runStep(journey, key)
  }
}

async function runStep(journey: Journey, key: DeployStepKey): Promise<void> {
  const { record, run, context } = journey
  const { id, route } = context.deployment
  const step = STEP_FUNCTIONS[route][key]
  if (!step) {
    throw new StepError(`The ${ROUTE_NAMES[route]} route has no step “${key}”.`, [], { toolId: null })
  }
  const logKey = stepKey(key, id, run)
  const {
    status,
    detail,
    fact = null,
  } = await runAnyStep(journey, key, {
    label: STEP_META[key].label,
    work: add => step({ ...context, add }),
    write: lines => store.log(record, run.run, stepChunks(logKey, lines)),
  })
  run.tell({ type: 'step', deploymentId: id, key, status, detail, fact })
}

/** Marks the step under way as failed and those behind it as skipped. Logs why, or that the deployment was canceled. */
export function failSteps(journey: Journey, problem: Problem, { isCanceled }: { isCanceled: boolean }): void {
  const { run, context } = journey
  const { id } = context.deployment
  const key = failAnySteps(journey, problem)
  if (isCanceled) {
    run.tell({ type: 'canceled', deploymentId: id })
    return
  }
  const { toolId, unreachable, code = null, status = null } = problem
  const failure = { toolId, unreachable, code, status }
  if (key) run.tell({ type: 'step', deploymentId: id, key, status: 'failed', detail: null, failure })
}
