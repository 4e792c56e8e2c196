// What the testing stage knows of its checks and what they found, what its log tells of them, and what its screen is shown.

import type { CheckKey } from '../../../common/checks'
import type { UsersFile } from '../../../common/own-work'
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
  /** "HEAD" when no branch is checked out. */
  branch: string
}

export interface LlmReviewContext {
  mode: LlmReviewMode
  maxRounds: number
  /** Counts from 1. */
  round: number
  /** The findings of the last review that were still open. This one verifies them. */
  previous: Found[]
  /** The commit that the last review looked at. Null: there was none, or it isn't known. */
  since: string | null
}

export interface ReviewMeta {
  mode: 'full' | 'verify'
  round: number
  commit: string | null
  /** How many suggestions it made. */
  suggestions: number
  /** Findings beyond the most that one review reports. The next review verifies them with the others. */
  waiting?: Found[]
}

export type Verdict = 'passed' | 'needs_review' | 'failed'

export interface CheckOutcome {
  /**
   * Whether the check has looked at all of the code, and read its tool's complete result. Only then does a finding that is no longer
   * reported count as fixed.
   */
  hasLooked: boolean
  /** Without "passed", there is at least one finding. */
  status: Verdict
  summary: string
  /** What the row says below the name, where there are no findings. */
  sub?: string | null
  tool?: string
  /** All findings, however many. Those that are too many to read are summed up later. */
  findings: Found[]
  /** What the findings are called together, as in "12 more ESLint problems". */
  noun?: string
  /** Findings of earlier attempts whose failed tests no longer run. */
  lostTests?: readonly NewFinding[]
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
  /** Reports, with their paths in the checkout. */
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

// ── Fixes, jobs, and what one run hands to the next ──────────────────────────────────────────────────────────────

export type FixStatus = 'queued' | 'running' | 'done' | 'failed' | 'blocked'

export interface FixState {
  status: FixStatus
  taskId: string | null
  commit: string | null
  /** Why it hasn't mended the finding. Null: it has, as far as is known. */
  reason: string | null
  /** Where the user can mend what has kept the agent from fixing it. */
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
  /** The user has said which of their files belong to the code. Checks that have seen all files have seen that code, too. */
  | { type: 'chosen'; from: string; to: string }
  | { type: 'policy'; override: TestingOverrides | null; effective: TestingPolicy }
  /** This run has taken the place of earlier ones: so many of their findings were still open, and are closed now. */
  | { type: 'superseded'; runs: number[]; findings: number }
  /** Why findings were dismissed in earlier runs, by fingerprint. These dismissals count in this run, too. */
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
      /** Identifies the state of the code that the check has seen. */
      code: string | null
      /** Paths in the checkout that the check has written. They are no part of the product. */
      wrote: string[]
      /** The check has left out the user's files that aren't part of the product. */
      isOfProduct?: boolean
      /**
       * Ids of the findings, when the check couldn't look at the code and they only say why, as "Docker isn’t running". The next attempt
       * replaces them.
       */
      blind: string[]
      /** Ids of open findings whose failed tests no longer run, so that nothing shows whether they are mended. */
      lost?: string[]
    }
  /** Files that a fix of an earlier run had changed when it was stopped or cut off. The next fix goes on with them. */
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
      /** Files that are still changed, when nothing was committed. */
      left?: string[]
    }
  | { type: 'artifact'; artifactId: string; version: number; sha256: string }
  /** A person has dismissed a finding. The service knows that already: the event is for other computers that have the stage open. */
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
  /** The check that runs, or whose finding is being fixed. */
  check: CheckKey | null
  /** The id of the finding that is being fixed. */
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
  /** Whether a coding agent may fix it. */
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
  /** Whether its last attempt has looked at the code, and read its tool's complete result. */
  hasLooked: boolean
  /** Whether it has to run again when the user picks other files of theirs for the product: it has left them out. */
  isOfProduct: boolean
  findings: FindingView[]
  /** How many of the findings are open. */
  open: number
  output: CheckOutput | null
  config: CheckConfig | null
  costUsd: number
}

export interface Stage07View extends Omit<AuthoredView, 'model' | 'failure'> {
  working: Stage07Working | null
  phase: Stage07Phase
  /** When the run would have begun, had there been no breaks between its rounds: "now" minus this is the time worked. */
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
  /** The name of the base branch. */
  base: string
  repository: string
  repositoryUrl: string | null
  buildResult: { artifactId: string; version: number } | null
  /** Which files a merge would leave out, in a sentence for people. Null: none. */
  gitError: string | null
  /** Files that nobody has committed: an approval merges them with the others. */
  pending: string[]
  /** The files that the user has changed and not committed. Those that don't belong to the product stay out of the merge. */
  usersFiles: UsersFile[]
  /** The checks that a new run would have. */
  planned: { key: CheckKey; name: string; tool: string }[]
  featuresDoc: string
  testing: TestingPolicy
}
