// What validation remembers of a project while the application runs.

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

/** Name of the work beside a validation that fixes the product. */
export const AUTOPILOT = 'autopilot'

export interface Stage09Memory extends StageRecord {
  working: Stage09Working | null
  /** The stage that must be approved before: the test deployment, or else the one before. */
  upstream: Stage | null
  /** The name of the features document. */
  featuresDoc: string
  /** What answers on the test environment now. */
  target: ValidationTarget
  /** What the newest run has looked at. Null: it hasn't begun, or an older version has written its log. */
  tested: ValidationTarget | null
  /** From here on, each field belongs to the newest run. */
  plan: ValidationPlan | null
  scenarios: ScenarioResult[]
  requirements: RequirementCheck[]
  summary: string | null
  /** The features document that the plan was made from: "PRODUCT.md v3" */
  product: string | null
  /** The run whose plan was used again. */
  planFrom: number | null
  locale: string | null
  commit: { sha: string; branch: string } | null
  costUsd: number
  agent: AgentEngine
  model: string | null
  /** Why nobody could sign in with the test account. */
  accountError: string | null
  /** The user of the test account that is kept on this computer. */
  accountUser: string | null
  report: Artifact | null
  reportText: string | null
  /** What the pipeline service knows of the newest run. */
  served: Served
  /** Whose the validation is that was begun last on this computer. */
  begunBy: 'user' | 'autopilot' | null
  /** Why a fix isn't on the base branch. */
  gitError: string | null
  /** For whatever runs next. */
  policy: TestingPolicy
  /** What the newest run was asked to do otherwise. */
  override: TestingOverrides | null
}

/** An agent mends what the last validation has found. */
export const isFixing = ({ sideWork }: Pick<Stage09Memory, 'sideWork'>): boolean => sideWork.has(AUTOPILOT)

export interface Served {
  scenarios: ScenarioRecord[]
  requirements: CheckRecord[]
}
