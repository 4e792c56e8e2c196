// What the testing stage knows of its checks and what they found, what its log tells of them, and what its screen is shown.

import type { CheckKey } from '../../../common/checks'
import type { AuthoredView, Work } from '../../core/bridge/stage-view'
import type { LlmReviewMode, TestingOverrides, TestingPolicy } from '../../core/bridge/testing-policy'
import type { WayOn } from '../../core/result'
import type { RunCheck } from '../../session/records'
import type { FindingRecord, Found, NewFinding, Severity } from '../common/records'

export type { CheckKey, FindingRecord, NewFinding, Severity }

// ── What a check tells ──────────────────────────────────────────────────────────────────────────────────────────────

export type LineLevel = 'info' | 'cmd' | 'ok' | 'warn' | 'error'

export interface OutputLine {
  /** The local time: "14:03:59" */
  t: string
  level: LineLevel
  text: string
}

export interface Commit {
  sha: string
  /** "HEAD" when there is none. */
  branch: string
}

export interface LlmReviewContext {
  mode: LlmReviewMode
  maxRounds: number
  round: number
  /** What is to be verified. */
  previous: Found[]
  /** The commit that the previous review looked at. */
  since: string | null
}

export interface ReviewMeta {
  mode: 'full' | 'verify'
  round: number
  commit: string | null
  suggestions: number
  /** What was too much for one review. The next one verifies it with the others. */
  waiting?: Found[]
}

export type Verdict = 'passed' | 'needs_review' | 'failed'

export interface CheckOutcome {
  /**
   * Whether the check has read a complete result of this very attempt. Only then is what it doesn't report any more known to be
   * gone.
   */
  looked: boolean
  /** Whatever isn't passed has a finding. */
  status: Verdict
  summary: string
  /** What the row says of it, where it has no findings. */
  sub?: string | null
  tool?: string
  /** All of them. The driver lists as many as people can read. */
  findings: Found[]
  /** What they are together: "ESLint problems" */
  what?: string
  /** Those of tests that had failed, and no longer run. */
  lost?: readonly NewFinding[]
  output?: Partial<CheckOutput>
  config: CheckConfig
  costUsd?: number
  review?: ReviewMeta
}

export interface CheckStat {
  label: string
  value: string
  tone: 'success' | 'danger' | 'warning' | null
}

export interface Suggestion {
  severity: Severity
  title: string
  file: string | null
  line: number | null
  hint: string | null
  /** Why it isn't a finding. */
  why: string
}

export interface CheckOutput {
  stats: CheckStat[]
  /** In the checkout. */
  files: { label: string; path: string }[]
  links: { label: string; url: string }[]
  suggestions?: Suggestion[]
}

export interface CheckConfig {
  /** "ESLint 10.17.0" */
  tool: string
  version: string | null
  command: string | null
  cwd: string
  files: string[]
  settings: { label: string; value: string }[]
}

// ── As the driver keeps them ─────────────────────────────────────────────────────────────────────────────────────

export type FixStatus = 'queued' | 'running' | 'done' | 'failed' | 'blocked'

export interface FixState {
  status: FixStatus
  taskId: string | null
  commit: string | null
  reason: string | null
  /** Where the user can mend what has kept the agent from it. */
  way?: WayOn | null
  costUsd: number
}

export type Stage07Job =
  | { kind: 'new-run' }
  | { kind: 'resume' }
  | { kind: 'check'; key: CheckKey }
  | { kind: 'fix'; findingId: string }

/** The last review of an earlier run, which the next one goes on from. */
export interface ReviewCarry {
  meta: ReviewMeta
  previous: NewFinding[]
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type FixEnd = 'done' | 'blocked' | 'failed' | 'stopped'

export type Stage07Event =
  /** Work on the run begins, or goes on after a break. */
  | { type: 'round' }
  | { type: 'policy'; override: TestingOverrides | null; effective: TestingPolicy }
  | { type: 'superseded'; runs: number[]; findings: number }
  /** The dismissals of earlier runs that count in this one, by fingerprint. */
  | { type: 'carry'; reasons: Record<string, string> }
  | ({ type: 'review_carry'; fromRun: number } & ReviewCarry)
  | { type: 'checkout'; path: string; how: 'existing' | 'cloned' }
  | ({ type: 'commit' } & Commit)
  | { type: 'prepare'; installed: boolean; command: string }
  | { type: 'check-start'; key: CheckKey; checkId: string; attempt: number }
  | {
      type: 'check'
      key: CheckKey
      checkId: string
      attempt: number
      tool: string
      status: Verdict
      summary: string
      sub: string | null
      durationMs: number
      output: CheckOutput
      config: CheckConfig
      costUsd: number
      review?: ReviewMeta
      code: string | null
      /** What it has written into the checkout: no part of the product. */
      wrote: string[]
      blind: string[]
      lost?: string[]
    }
  /** A fix of an earlier run was stopped or cut off: what it has left changed belongs to the next one. */
  | { type: 'left'; files: string[] }
  | { type: 'fix-start'; findingId: string; taskId: string | null; key: CheckKey }
  | {
      type: 'fix'
      findingId: string
      taskId: string | null
      outcome: FixEnd
      commit: string | null
      reason: string | null
      way?: WayOn | null
      costUsd: number
      /** What a stopped fix has left changed. */
      left?: string[]
    }
  | { type: 'artifact'; artifactId: string; version: number; sha256: string }
  /** By a person. The pipeline service knows it already: this is for who has the stage open elsewhere. */
  | ({ type: 'dismissed'; findingId: string; reason: string } & Pick<
      FindingRecord,
      'resolvedBy' | 'resolvedAt'
    >)
  | { type: 'canceled' }

export type LoggedEvent = Stage07Event & { runNumber: number; ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage07Phase =
  'approved' | 'locked' | 'running' | 'not_started' | 'interrupted' | 'review' | 'ready'

export interface Stage07Working extends Work {
  check: CheckKey | null
  /** The finding that is being mended. */
  fix: string | null
}

export interface LiveTerminal {
  /** "setup", "check:lint", "fix:fnd_1" */
  key: string
  title: string
  lines: OutputLine[]
}

export interface FindingView extends FindingRecord {
  check: CheckKey
  /** A coding agent may mend it. */
  fixable: boolean
  fix: FixState | null
  /** Where the user can mend what an agent can’t. */
  way: WayOn | null
  url: string | null
}

export interface CheckView {
  key: CheckKey
  id: string | null
  name: string
  toolId: string
  tool: string
  status: RunCheck['status']
  summary: string | null
  sub: string
  progress: number | null
  durationMs: number | null
  startedAt: string | null
  canceled: boolean
  findings: FindingView[]
  /** How many of them are open. */
  open: number
  output: CheckOutput | null
  config: CheckConfig | null
  costUsd: number
}

export interface Stage07View extends Omit<AuthoredView, 'model' | 'failure'> {
  working: Stage07Working | null
  phase: Stage07Phase
  /** When its work would have begun without the breaks between its rounds. */
  workedSince: string | null
  checks: CheckView[]
  counts: { passed: number; needsReview: number; running: number; queued: number; failed: number }
  openFindings: number
  /** Why it can't be approved yet. */
  gateReasons: string[]
  live: LiveTerminal | null
  /** The findings that wait to be mended, in their order. */
  fixQueue: string[]
  commit: Commit | null
  base: string
  repository: string
  repositoryUrl: string | null
  buildResult: { artifactId: string; version: number } | null
  gitError: string | null
  /** Files that nobody has committed: an approval merges them with the others. */
  pending: string[]
  planned: { key: CheckKey; name: string; tool: string }[]
  featuresDoc: string
  testing: TestingPolicy
}
