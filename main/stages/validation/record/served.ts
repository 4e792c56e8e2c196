// What the pipeline service knows of the newest run's scenarios and requirements. It counts more than the run's log.

import { call, path } from '../../../session'
import type { RequirementCheck as CheckRecord, ScenarioRecord } from '../../common/records'
import type { Served, Stage09Memory } from '../memory'
import type { RequirementCheck, ScenarioResult } from '../records'
import { shotPath } from './paths'

export const NOTHING_SERVED: Served = { scenarios: [], requirements: [] }

/** Without them, the log has to do. */
export async function readServed(runId: string): Promise<Served> {
  const [scenarios, requirements] = await Promise.all([
    call<ScenarioRecord[]>('GET', path`/runs/${runId}/scenarios`),
    call<CheckRecord[]>('GET', path`/runs/${runId}/requirement-checks`),
  ])
  return {
    scenarios: scenarios.ok ? scenarios.data : [],
    requirements: requirements.ok ? requirements.data : [],
  }
}

/** Over what the log has told. */
export function layOver(
  record: Pick<Stage09Memory, 'scenarios' | 'requirements'>,
  { scenarios, requirements }: Served,
): void {
  for (const scenario of scenarios) {
    const row = record.scenarios.find(({ key }) => key === scenario.key)
    const { id, status, passedOnRetry, durationMs, error } = scenario
    if (!row) {
      record.scenarios.push(withoutPlan(scenario))
    } else {
      Object.assign(row, {
        id,
        status,
        passedOnRetry,
        ...(durationMs !== null && { durationMs }),
        ...(error !== null && { error }),
      })
    }
  }
  if (requirements.length) {
    record.requirements = requirements.map(check => requirementOf(record.scenarios, check))
  }
}

const withoutPlan = (scenario: ScenarioRecord): ScenarioResult => ({
  ...scenario,
  steps: [],
  screenshot: shotPath(scenario.key),
  trace: null,
})

const requirementOf = (scenarios: readonly ScenarioResult[], check: CheckRecord): RequirementCheck => ({
  id: check.requirementId,
  text: check.requirementText,
  verified: check.verified,
  evidence: check.evidenceScenarioIds.map(each => scenarios.find(({ id }) => id === each)?.key ?? each),
  note: check.note,
})
