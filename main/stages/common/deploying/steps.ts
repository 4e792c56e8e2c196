// Runs one step of a deployment, and tells everybody how it has gone.

import type { DeployStepKey, StepLine } from '../../../deploy/records'
import type { StepContext, StepResult } from '../../../deploy/steps/records'
import { STEP_META } from '../../../deploy/steps/table'
import { markUnreachable, recordUse } from '../../../integrations'
import { endSteps, type Journey, type Problem, setStep, stepsOf, withStepLog } from './journey'
import { mustBeOurs } from './ours'

interface StepWork {
  /** "Smoke test the production URL" */
  label: string
  work(add: StepContext['add']): Promise<StepResult>
  /** Writes lines of the step into the run's log. */
  write(lines: readonly StepLine[]): void
}

interface StepEnd {
  status: 'succeeded' | 'skipped'
  detail: string
  fact: StepResult['fact']
}

export async function runStep(
  journey: Journey,
  key: DeployStepKey,
  { label, work, write }: StepWork,
): Promise<StepEnd> {
  const { record, store, run, mask } = journey
  await mustBeOurs(journey)

  if (record.working) record.working = { ...record.working, activity: `${label}…`, step: key }
  setStep(journey, key, 'running')
  store.emit(record)
  const { skipped, detail, fact, used } = await withStepLog(journey, key, write, work)
  // Once the last step has ended, the deployment counts as done and can't be canceled any more.
  if (key === stepsOf(journey).at(-1)?.key) run.signal.throwIfAborted()
  const status = skipped ? 'skipped' : 'succeeded'
  setStep(journey, key, status)
  // Other uses of a tool are only noted down every ten minutes. Those of deployments always are.
  if (used) void recordUse(STEP_META[key].toolId, { ok: true }, { force: true }).catch(() => {})
  return { status, detail: mask(detail), fact: fact && { ...fact, value: mask(fact.value) } }
}

/** Marks the step that has failed, as `endSteps` does. When a tool didn't answer, Integrations shows that, too. */
export function failSteps(journey: Journey, problem: Problem): DeployStepKey | null {
  const { toolId, unreachable, message, latencyMs = 0 } = problem
  if (unreachable && toolId) void markUnreachable(toolId, message, latencyMs).catch(() => {})
  return endSteps(journey, problem)
}
