// Runs the steps of a deployment, one after the other, beginning with the first that isn't done.

import type { DeployStepKey } from '../../../deploy/records'
import { STEP_FUNCTIONS } from '../../../deploy/step-functions'
import { StepError } from '../../../deploy/steps/errors'
import { STEP_META } from '../../../deploy/steps/table'
import { markUnreachable, recordUse } from '../../../integrations'
import { endSteps, type Problem, setStep, stepsOf } from '../../common/deploying/journey'
import { mustBeOurs } from '../../common/deploying/ours'
import { store } from '../store'
import { type Journey, withLog } from './context'

const ROUTES = { docker: 'Docker', vercel: 'Vercel', github_actions: 'GitHub Actions' }

export async function runSteps(journey: Journey): Promise<void> {
  const steps = stepsOf(journey)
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
  const { skipped, detail, fact, used } = await withLog(journey, key, add => step({ ...context, add }))
  // From the end of the last step on, nothing can be canceled any more.
  if (key === stepsOf(journey).at(-1)?.key) run.signal.throwIfAborted()
  const ended = skipped ? 'skipped' : 'succeeded'
  setStep(journey, key, ended)
  run.tell({
    ...{ type: 'step', deploymentId: id, key, status: ended, detail: mask(detail) },
    fact: fact ? { ...fact, value: mask(fact.value) } : null,
  })
  if (used) void recordUse(STEP_META[key].toolId, { ok: true }, { force: true }).catch(() => {})
}

/** The step that failed, and those behind it that nobody will do. */
export function failSteps(journey: Journey, problem: Problem, isCanceled: boolean): void {
  const { run, context } = journey
  const { id } = context.deployment
  const key = endSteps(journey, problem)
  if (isCanceled) {
    run.tell({ type: 'canceled', deploymentId: id })
    return
  }
  const { toolId, unreachable, message, latencyMs = 0 } = problem
  if (key) {
    const failure = { toolId, unreachable }
    run.tell({ type: 'step', deploymentId: id, key, status: 'failed', detail: null, failure })
  }
  if (unreachable && toolId) void markUnreachable(toolId, message, latencyMs).catch(() => {})
}
