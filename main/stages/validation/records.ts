// What validation knows and tells: its plan, what the browser saw, the verdict on each requirement, and what its screen is shown.

import type { StageView, Work } from '../../core/bridge/stage-view'
import type { TestingFields, TestingOverrides, TestingPolicy } from '../../core/bridge/testing-policy'
import type { Run, StageKind, StageStatus } from '../../session/records'

// ── The plan ─────────────────────────────────────────────────────────────────────────────────────────────────────

export type ValidationStep =
  /** "/pricing", on the address that is validated. */
  | { action: 'goto'; path: string }
  | { action: 'expect_status'; status: number }
  | { action: 'expect_text'; text: string }
  | { action: 'click'; text: string }
  | { action: 'screenshot' }

export interface PlannedScenario {
  /** "S-01" */
  key: string
  /** By its heading in the features document. */
  feature: string
  name: string
  /** Who walks it: somebody who is signed in, or not. */
  as?: 'user' | 'visitor'
  steps: ValidationStep[]
  /** The iteration that has released what it shows. None: this one is to. */
  since?: number
}

export interface SignInEntry {
  /** The page with the sign-in link. */
  path: string
  /** The link's text; null: the path is the form itself. */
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

/** One call of the browser's server, for the trace. Secrets stand there by their names. */
export interface BrowserCall {
  at: string
  tool: string
  args: Record<string, unknown>
  ms: number
  ok: boolean
  text: string
}

/** One walk through a scenario's steps. */
export interface Attempt {
  ok: boolean
  /** "Step 3, expect_text “Tickets” on /shop: not on the page" */
  error: string | null
  durationMs: number
  /** PNG. */
  screenshot: Uint8Array | null
  calls: BrowserCall[]
}

// ── What came of it ──────────────────────────────────────────────────────────────────────────────────────────────

export interface ScenarioResult {
  key: string
  feature: string
  name: string
  steps: ValidationStep[]
  since?: number
  /** The id of the service's record, once there is one. */
  id: string | null
  /** "flaky": passed with the second attempt. */
  status: 'queued' | 'running' | 'passed' | 'flaky' | 'failed'
  passedOnRetry: boolean
  durationMs: number | null
  /** For a flaky scenario: why the first attempt failed. */
  error: string | null
  /** Paths in the repository, where the run's end puts them. */
  screenshot: string | null
  trace: string | null
}

export interface RequirementCheck {
  id: string
  text: string
  verified: boolean
  /** Keys of scenarios. */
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
  /** What had failed, with digits aside: another failure isn't covered. */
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
  /** All scenarios that would prove the requirement are waived. */
  derived: boolean
}

// ── Fixing by itself ─────────────────────────────────────────────────────────────────────────────────────────────

export interface ValidationFixNote {
  source: 'agent' | 'user' | 'plovin'
  title: string
  detail: string
  outcome: 'applied' | 'asked' | 'failed' | 'gave_up' | 'answered'
  /** The agent's whole reply, to a question. */
  message?: string
  at: string
}

export interface ValidationFixView {
  enabled: boolean
  attempts: number
  max: number
  active: { since: string; activity: string } | null
  trail: ValidationFixNote[]
  /** The agent waits for an answer. */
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

interface Asked {
  agent: string | null
  model: string | null
  /** Earlier versions counted it with what was made of the answer. */
  costUsd?: number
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
      /** The run that has made the plan. */
      reusedFrom?: number
      locale: string | null
    } & Asked)
  | { type: 'sign_in'; ok: boolean; username: string; error: string | null }
  | ({ type: 'scenario' } & Pick<
      ScenarioResult,
      'key' | 'status' | 'passedOnRetry' | 'durationMs' | 'error' | 'screenshot' | 'trace'
    >)
  | ({ type: 'answer' } & Asked)
  | ({ type: 'verify' } & Verdict & Asked)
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
  /** Something still fails. */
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
  /** Another version answers by now than the one that was validated. */
  outdated: { validated: string; live: string } | null
  scenarios: (ScenarioResult & { as: 'user' | 'visitor' | null; ignored: WaiverInForce | null })[]
  counts: { passed: number; flaky: number; failed: number; total: number }
  requirements: (RequirementCheck & { ignored: WaiverInForce | null })[]
  summary: string | null
  /** The features document that the plan was made from: "PRODUCT.md v3" */
  product: string | null
  featuresDoc: string
  /** The run whose plan was used again. */
  planFrom: number | null
  agent: { product: string; name: string; model: string | null }
  report: { artifactId: string; version: number; path: string; text: string } | null
  outputs: { screenshots: number; traces: number; screenshotsDir: string; tracesDir: string }
  gateReasons: string[]
  error: string | null
  /** Why a fix isn't on the base branch. */
  gitError: string | null
  commit: { sha: string; branch: string } | null
  checkout: string | null
  costUsd: number
  autoFix: ValidationFixView
  testing: TestingPolicy
  testAccount: {
    username: string | null
    /** How many scenarios need somebody who is signed in. */
    needed: number
    error: string | null
  }
}

/** For the release, which walks them on the production address. */
export interface LatestValidation {
  scenarios: ScenarioResult[]
  passed: number
  locale: string | null
  /** Keys of the scenarios that need somebody who is signed in. */
  signedIn: string[]
}
