// Types of the validation stage: its plan, what the browser has seen, the verdict on each requirement, its log, and what its
// screen shows.

import type { StageView, Work } from '../../core/bridge/stage-view'
import type { TestingFields, TestingOverrides, TestingPolicy } from '../../core/bridge/testing-policy'
import type { Run, StageKind, StageStatus } from '../../session/records'

// ── The plan ─────────────────────────────────────────────────────────────────────────────────────────────────────

export type ValidationStep =
  /** A path on the address that is validated, as "/pricing". */
  | { action: 'goto'; path: string }
  | { action: 'expect_status'; status: number }
  | { action: 'expect_text'; text: string }
  | { action: 'click'; text: string }
  | { action: 'screenshot' }

export interface PlannedScenario {
  /** "S-01" */
  key: string
  /** The feature's heading in the features document. */
  feature: string
  name: string
  /** Who walks the scenario: a signed-in user, or a visitor. */
  as?: 'user' | 'visitor'
  steps: ValidationStep[]
  /** For a scenario of an earlier release: the number of the iteration that has released it. */
  since?: number
}

export interface SignInEntry {
  /** The page with the sign-in link. */
  path: string
  /** The link's text. Null: the page has the sign-in form itself. */
  click: string | null
}

export interface ValidationPlan {
  /** The language of the plan's texts: "pt-BR" */
  locale?: string
  signIn?: SignInEntry
  scenarios: PlannedScenario[]
  requirements: { id: string; text: string; scenarioIds: string[] }[]
}

// ── The browser ──────────────────────────────────────────────────────────────────────────────────────────────────

export interface TestAccount {
  username: string
  password: string
}

/** One call of the browser's server, for the trace. In place of secret values it has their names. */
export interface BrowserCall {
  at: string
  tool: string
  args: Record<string, unknown>
  ms: number
  ok: boolean
  text: string
}

/** One attempt to walk a scenario's steps. */
export interface Attempt {
  ok: boolean
  /** What went wrong: "Step 3, expect_text “Tickets” on /shop: not on the page" */
  error: string | null
  durationMs: number
  /** The last page, as PNG. */
  screenshot: Uint8Array | null
  calls: BrowserCall[]
}

// ── The results ──────────────────────────────────────────────────────────────────────────────────────────────────

export interface ScenarioResult {
  key: string
  feature: string
  name: string
  steps: ValidationStep[]
  since?: number
  /** The id of the service's record, once there is one. */
  id: string | null
  /** "flaky": the first attempt failed, and the second passed. */
  status: 'queued' | 'running' | 'passed' | 'flaky' | 'failed'
  passedOnRetry: boolean
  durationMs: number | null
  /** For a flaky scenario: why the first attempt failed. */
  error: string | null
  /** Paths in the repository. The files are committed when the run ends. */
  screenshot: string | null
  trace: string | null
}

export interface RequirementCheck {
  id: string
  text: string
  verified: boolean
  /** Keys of the scenarios that show it. */
  evidence: string[]
  note: string | null
}

export interface Verdict {
  summary: string | null
  requirements: RequirementCheck[]
}

/** A failure that the reviewer has chosen to ignore. */
export interface Waiver {
  /** The scenario's name or the requirement's text, as it was waived. */
  name: string
  /** What had failed, with "#" for numbers. The waiver covers only this failure, and no other. */
  problem: string
  note: string
  at: string
}

export interface Waivers {
  /** By the scenario's key. */
  scenarios: Record<string, Waiver>
  /** By the requirement's id. */
  requirements: Record<string, Waiver>
}

export interface WaiverInForce {
  note: string
  at: string
  /** The requirement has no waiver of its own: all scenarios that would prove it are waived. */
  derived: boolean
}

// ── Fixing by itself ─────────────────────────────────────────────────────────────────────────────────────────────

export interface ValidationFixNote {
  source: 'agent' | 'user' | 'plovin'
  title: string
  detail: string
  outcome: 'applied' | 'asked' | 'failed' | 'gave_up' | 'answered'
  /** With a question of the agent: its whole reply. */
  message?: string
  at: string
}

export interface ValidationFixView {
  enabled: boolean
  attempts: number
  max: number
  active: { since: string; activity: string } | null
  trail: ValidationFixNote[]
  /** The question to which the agent needs an answer. Null: it has none. */
  question: { at: string; title: string; text: string; message: string | null } | null
}

/** A version of the product on the test environment. */
export interface ValidationTarget {
  url: string | null
  host: string | null
  version: string | null
  /** The deployment that is live there. */
  deploymentId: string | null
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** Which agent has answered. */
interface AgentTurn {
  agent: string | null
  model: string | null
}

export type Stage09Event =
  | { type: 'target'; url: string; version: string | null; deploymentId: string | null }
  | { type: 'policy'; override: TestingOverrides | null; effective: TestingFields }
  | { type: 'commit'; sha: string; branch: string }
  | { type: 'browser'; server: string }
  | ({
      type: 'plan'
      plan: ValidationPlan
      /** The features document's label: "PRODUCT.md v3" */
      product: string
      productHash: string
      /** The number of the run that has made the plan, if it is used again. */
      reusedFrom?: number
      locale: string | null
    } & AgentTurn)
  | { type: 'sign_in'; ok: boolean; username: string; error: string | null }
  | ({ type: 'scenario' } & Pick<
      ScenarioResult,
      'key' | 'status' | 'passedOnRetry' | 'durationMs' | 'error' | 'screenshot' | 'trace'
    >)
  | ({ type: 'answer'; costUsd: number } & AgentTurn)
  | ({ type: 'verify' } & Verdict & AgentTurn)
  | { type: 'artifact'; artifactId: string; version: number; sha256: string }
  | { type: 'canceled' }

export type LoggedEvent = Stage09Event & { ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage09Phase =
  | 'approved'
  | 'locked'
  | 'running'
  | 'no_target'
  | 'not_started'
  | 'failed'
  | 'interrupted'
  /** The run is over, and something has failed that nobody ignores. */
  | 'review'
  | 'ready'

export interface Stage09Working extends Work {
  /** The scenario that is walked now. */
  scenario: string | null
}

export interface Stage09View extends StageView {
  working: Stage09Working | null
  projectName: string
  upstream: { number: number; name: string; status: StageStatus; kind: StageKind } | null
  /** Newest first. */
  runs: Run[]
  phase: Stage09Phase
  target: { url: string | null; host: string | null; version: string | null }
  /** Set when another version is live by now than the one that was validated. */
  outdated: { validated: string; live: string } | null
  scenarios: (ScenarioResult & { as: 'user' | 'visitor' | null; ignored: WaiverInForce | null })[]
  counts: { passed: number; flaky: number; failed: number; total: number }
  requirements: (RequirementCheck & { ignored: WaiverInForce | null })[]
  summary: string | null
  /** The features document that the plan was made from: "PRODUCT.md v3" */
  product: string | null
  featuresDoc: string
  /** The number of the earlier run whose plan was used again. */
  planFrom: number | null
  agent: { product: string; name: string; model: string | null }
  report: { artifactId: string; version: number; path: string; text: string } | null
  outputs: { screenshots: number; traces: number; screenshotsDir: string; tracesDir: string }
  gateReasons: string[]
  error: string | null
  /** Why the agent's fix couldn't be brought to the base branch. */
  gitError: string | null
  commit: { sha: string; branch: string } | null
  checkout: string | null
  costUsd: number
  autoFix: ValidationFixView
  testing: TestingPolicy
  testAccount: {
    username: string | null
    /** How many scenarios need a signed-in user. */
    needed: number
    error: string | null
  }
}

/** For the release stage, which walks these scenarios again at the production address. */
export interface LatestValidation {
  scenarios: ScenarioResult[]
  passed: number
  locale: string | null
  /** Keys of the scenarios that need a signed-in user. */
  signedIn: string[]
}
