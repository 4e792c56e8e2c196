// Reads the newest run's results from the pipeline service. Where they differ from the run's log, the service is right.

import { call, path } from '../../../session'
import type { RequirementCheck as CheckRecord, ScenarioRecord } from '../../common/records'
import type { ServedResults, Stage09Memory } from '../memory'
import type { RequirementCheck, ScenarioResult } from '../records'
import { shotPath } from './paths'

export const NOTHING_SERVED: ServedResults = { scenarios: [], requirements: [] }

/** What can't be read is left empty: then the log alone counts. */
export async function readServed(runId: string): Promise<ServedResults> {
  const [scenarios, requirements] = await Promise.all([
    call<ScenarioRecord[]>('GET', path`/runs/${runId}/scenarios`),
    call<CheckRecord[]>('GET', path`/runs/${runId}/requirement-checks`),
  ])
  return {
    scenarios: scenarios.ok ? scenarios.data : [],
    requirements: requirements.ok ? requirements.data : [],
  }
}

/** Puts the service's results over those that the log has told. */
export function applyServed(
  record: Pick<Stage09Memory, 'scenarios' | 'requirements'>,
  { scenarios, requirements }: ServedResults,
): void {
  for (const scenario of scenarios) {
    const row = record.scenarios.find(({ key }) => key === scenario.key)
    const { id, status, passedOnRetry, durationMs, error } = scenario
    if (!row) {
      record.scenarios.push(withoutPlan(scenario))
    } else {
      row.id = id
      row.status = status
      row.passedOnRetry = passedOnRetry
      if (durationMs !== null) row.durationMs = durationMs
      if (error !== null) row.error = error
    }
  }
  if (requirements.length) {
    record.requirements = requirements.map(check => requirementOf(record.scenarios, check))
  }
}

/** The result of a scenario that isn't in the log's plan, so its steps aren't known. */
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
