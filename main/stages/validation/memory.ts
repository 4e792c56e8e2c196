// The validation stage's record of a project, while the application runs.

import type { AgentEngine } from '../../core/bridge/agent-labels'
import type { TestingOverrides, TestingPolicy } from '../../core/bridge/testing-policy'
import type { Artifact, Stage } from '../../session/records'
import type { StageRecord } from '../common/record'
import type { RequirementCheck as CheckRecord, ScenarioRecord } from '../common/records'

import type {
  RequirementCheck,
  ScenarioResult,
  Stage09Working,
  ValidationPlan,
  ValidationTarget,
} from './records'

/** Name of the work that fixes the product between two validations, as a key of `record.sideWork`. */
export const AUTOPILOT = 'autopilot'

export interface Stage09Memory extends StageRecord {
  working: Stage09Working | null
  /** The stage that must be approved first: the test deployment. In a pipeline without one, it is the stage before this. */
  upstream: Stage | null
  /** The name of the features document. */
  featuresDoc: string
  /** The version that answers on the test environment now. */
  target: ValidationTarget
  /** The username of the test account that is kept on this computer. */
  accountUser: string | null
  /** Who has begun the last validation on this computer. */
  begunBy: 'user' | 'autopilot' | null
  /** Why the agent's fix couldn't be brought to the base branch. */
  gitError: string | null
  /** The test settings for the next run. */
  policy: TestingPolicy

  // From here on, each field belongs to the newest run.

  /** The version that it has validated. Null: the run hasn't begun. */
  tested: ValidationTarget | null
  plan: ValidationPlan | null
  scenarios: ScenarioResult[]
  requirements: RequirementCheck[]
  summary: string | null
  /** The features document that the plan was made from: "PRODUCT.md v3" */
  product: string | null
  /** The number of the earlier run whose plan was used again. Null: the run has made its own plan. */
  planFrom: number | null
  locale: string | null
  commit: { sha: string; branch: string } | null
  costUsd: number
  agent: AgentEngine
  model: string | null
  /** Why the browser couldn't sign in with the test account. */
  accountError: string | null
  report: Artifact | null
  reportText: string | null
  /** What the pipeline service knows of the newest run. */
  served: ServedResults
  /** Settings that the user has changed for the newest run alone. */
  override: TestingOverrides | null
}

/** Whether an agent is fixing what the last validation has found. */
export const isFixing = ({ sideWork }: Pick<Stage09Memory, 'sideWork'>): boolean => sideWork.has(AUTOPILOT)

export interface ServedResults {
  scenarios: ScenarioRecord[]
  requirements: CheckRecord[]
}
