// What stage 06 knows of the phases that it builds, what its log tells of them, and what its screen is shown and sends.

import type { StepChip, TrackerLine } from '../../../../common/agent-lines'
import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { WayOn } from '../../../core/result'
import type { LoopReturn, Phase, TaskStatus } from '../../../session/records'
import type { PullRequestReport } from '../pull-request/records'
import type { TaskFile } from '../tasks/records'

export type { StepChip, TaskStatus, TrackerLine }

// ── The conversation about a task ────────────────────────────────────────────────────────────────────────────────

export const MODES = ['change', 'comment', 'ask', 'answer'] as const
export type MessageMode = (typeof MODES)[number]

export interface TaskMessage {
  id: string
  from: 'user'
  /** The id of the member who wrote it. Missing where that isn't known. */
  by?: string | null
  at: string
  text: string
  mode: MessageMode
  /** "queued": no agent has got it yet. "sent": a running turn has it. "answered": a reply names it. */
  status: 'queued' | 'sent' | 'answered'
}

export type ReplyKind = 'answer' | 'noted' | 'changed' | 'question' | 'blocked' | 'failed' | 'stopped'

export interface CommitInfo {
  sha: string
  /** How many files it changes, without the stages' own documents. */
  files: number
  additions: number
  deletions: number
}

export interface TaskReply {
  id: string
  from: 'agent'
  at: string
  text: string
  kind: ReplyKind
  commit: CommitInfo | null
}

export type ThreadEntry = TaskMessage | TaskReply

/** A message to the agent of a task, as the screen sends it. */
export interface TaskMessageInput {
  phase: number
  task: string
  mode: MessageMode
  text: string
}

// ── Phases, tasks and fixes, as the driver keeps them ────────────────────────────────────────────────────────────

export interface TaskRow extends TaskFile {
  /** The id of the pipeline service's task. */
  apiId: string | null
  status: TaskStatus
  /** Paths of the files that the task has changed. */
  files: string[]
  /** Files that its agent has written outside the checkout. */
  outside?: string[]
  steps: StepChip[]
  /** Why it is blocked, or has failed, or was skipped or stopped. */
  reason: string | null
  /** Where the user can mend that. Null or missing: nowhere. */
  way?: WayOn | null
  startedAt: string | null
  finishedAt: string | null
  tokens: number
  costUsd: number
  commit: string | null
  /** The agent's session, which a later turn can go on with. */
  sessionId: string | null
  model: string | null
  thread: ThreadEntry[]
  /** What the agent has asked, while it waits for the answer. */
  question: string | null
  /** Set while the agent changes the finished task once more, as the user has asked. */
  rework?: Rework | null
}

interface Rework {
  /** Files that were changed before the rework began, so they aren't part of it. */
  others: string[]
  /** The last commit before the rework. Null once the agent has asked something: its next turn begins at a newer one. */
  head: string | null
}

export interface PhaseFeature {
  id: string
  name: string
  description: string | null
  effort: string | null
  /** The id of the built feature that it changes. */
  changes?: string
}

export interface PhasePullRequest {
  number: number
  url: string
  draft: boolean
  state: 'open' | 'closed' | 'merged'
  /** Its id in GitHub's GraphQL interface, which alone can mark it ready for review. */
  nodeId: string | null
}

export interface ChecksSummary {
  state: 'none' | 'pending' | 'failure' | 'success'
  /** One line: "2 of 5 checks failed" */
  summary: string
  /** Some checks couldn't be read: `state` tells only of the others. */
  unread?: true
  checkedAt: string
}

export interface CommitRow {
  sha: string
  subject: string
  at: string
  additions: number
  deletions: number
  files: number
  /** Whether the remote has it. Null: there is no remote. */
  pushed: boolean | null
  url: string | null
  /**
   * The id of the task that it belongs to. Null for commits of the phase's plan, a fix or a skipped task, and for those
   * that others have pushed.
   */
  task: string | null
}

type FixStatus = 'running' | 'done' | 'stopped' | 'blocked' | 'failed'

/** One attempt at mending a pull request. */
export interface PrFixRow {
  /** The attempt's number: from 1, in each phase. */
  n: number
  status: FixStatus
  /** The files that had conflicts. */
  conflicts: string[]
  /** The checks that had failed. */
  failing: string[]
  steps: StepChip[]
  reason: string | null
  startedAt: string | null
  finishedAt: string | null
  tokens: number
  costUsd: number
  commit: string | null
}

export interface PhaseRow {
  /** The phase as the pipeline service has it. */
  api: Phase
  goal: string | null
  features: PhaseFeature[]
  /** An agent has written the phase's tasks. */
  planned: boolean
  /** In the order in which they run. */
  tasks: TaskRow[]
  branch: string | null
  pr: PhasePullRequest | null
  checks: ChecksSummary | null
  commits: CommitRow[]
  startedAt: string | null
  finishedAt: string | null
  planCostUsd: number
  mergeSha: string | null
  report: PullRequestReport | null
  /** The end of the branch when this computer last pushed it for an approval. Null: it hasn’t done so since it was started. */
  pushedHead: string | null
  fixes: PrFixRow[]
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type TaskOutcome = 'done' | 'question' | 'blocked' | 'failed' | 'stopped' | 'skipped'
export type FixOutcome = Exclude<FixStatus, 'running'>

/** Which phase an event is about. Its number alone doesn't tell: numbers are given again when the plan changes. */
export interface OfPhase {
  phase: number
  phaseId: string
}

export type Stage06Event =
  | ({ type: 'phase-start'; branch: string; base: string } & OfPhase)
  | ({
      type: 'plan'
      tasks: TaskFile[]
      features: PhaseFeature[]
      costUsd: number
      tokens: number
      model: string | null
    } & OfPhase)
  | ({ type: 'plan-failed'; error: string; costUsd: number; tokens: number } & OfPhase)
  /** `others`: files that were changed before its first attempt, and aren't its work. */
  | ({ type: 'task-start'; task: string; others?: string[] } & OfPhase)
  /** The task was blocked or had failed, and is open again. */
  | ({ type: 'retry'; task: string } & OfPhase)
  | ({
      type: 'task-end'
      task: string
      outcome: TaskOutcome
      reason: string | null
      way?: WayOn | null
      costUsd: number
      tokens: number
      durationMs: number
      files: string[]
      outside?: string[]
      commit: string | null
      model: string | null
      sessionId?: string | null
    } & OfPhase)
  | ({
      type: 'message'
      task: string
      id: string
      by?: string | null
      mode: MessageMode
      text: string
    } & OfPhase)
  | ({ type: 'rework-start'; task: string } & Rework & OfPhase)
  | ({
      type: 'reply'
      task: string
      id: string
      /** The messages that it answers. */
      to: string[]
      kind: ReplyKind
      text: string
      question: string | null
      commit: CommitInfo | null
      /** All files that the task has changed, when the reply came with further changes. */
      files?: string[]
      costUsd: number
      tokens: number
      sessionId: string | null
    } & OfPhase)
  | ({ type: 'commit' } & Omit<CommitRow, 'url'> & OfPhase)
  /** All commits of the phase are on the remote. */
  | ({ type: 'pushed' } & OfPhase)
  | ({ type: 'pr' } & Omit<PhasePullRequest, 'state'> & OfPhase)
  /** The pull request was a draft, and is now marked as ready for review. */
  | ({ type: 'pr-ready' } & OfPhase)
  /** All tasks of the phase are closed, so people can review it. `ownWork` tells them what an agent may not have written. */
  | ({ type: 'review'; ownWork?: string[] } & OfPhase)
  /** The user has had the failed checks of the pull request run again: so many runs of GitHub Actions. */
  | ({ type: 'rerun'; runs: number } & OfPhase)
  /** The build waits for the user's review of a finished task, as `stopAfterTask` asks for. */
  | ({ type: 'checkpoint'; task: string } & OfPhase)
  | { type: 'checkpoint-end' }
  /** The user wants the work to end after the task under way. */
  | { type: 'pause' }
  /** The user has stopped the work at once. */
  | { type: 'stop' }
  /** The user has approved the phase as it stands at this commit, and its merge is about to begin. */
  | ({ type: 'approved'; note: string | null; sha: string | null } & OfPhase)
  | ({ type: 'merged'; how: 'pull_request' | 'local'; note: string | null; sha: string | null } & OfPhase)
  | { type: 'checkout'; path: string; how: 'cloned' | 'existing' }
  | ({ type: 'fix-start'; fix: number; conflicts: string[]; failing: string[] } & OfPhase)
  | ({
      type: 'fix-end'
      fix: number
      outcome: FixOutcome
      reason: string | null
      costUsd: number
      tokens: number
      commit: string | null
    } & OfPhase)
  | { type: 'fix-task-start'; taskId: string; findingId: string | null; name: string }
  | {
      type: 'fix-task-end'
      taskId: string
      outcome: FixOutcome | 'skipped'
      reason: string | null
      commit: string | null
      costUsd: number
      tokens: number
      model: string | null
    }
  /** A later stage, `from`, has sent the work back: agents begin to fix what it has found. */
  | { type: 'return-start'; from: number; attempt: number; tasks: number }
  | { type: 'return-end'; outcome: 'stopped' | 'blocked' | 'done' }

/** An event with the run and the time at which the log has it. */
export type LoggedEvent = Stage06Event & { runNumber: number; ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage06Phase = 'locked' | 'not_started' | 'building' | 'review' | 'returned' | 'approved'
export type PhaseStatus = 'pending' | 'planning' | 'building' | 'review' | 'merged'

export interface Stage06Working extends Work {
  phase: number | null
  task: string | null
  /** The agent writes the phase's tasks. */
  planning: boolean
  /** The agent answers messages. */
  talking?: boolean
  /** Messages reach the agent in the middle of its work. */
  liveInput?: boolean
  /** The agent mends a pull request, or what a later stage has found. */
  fixing?: boolean
}

export interface Stage06Options {
  /** Waits for the user's review after each task. */
  stopAfterTask: boolean
}

export interface Stage06Settings {
  draftPullRequests: boolean
  requireGreenChecks: boolean
}

/** The agent's work stands still until the user has looked at it, or answered. */
export interface Waiting {
  phase: number
  task: string
  reason: 'review' | 'question'
}

/** What a failure lets the user do about it. */
export type Recovery =
  { kind: 'retry' } | { kind: 'task'; phase: number; task: string } | { kind: 'fix'; phase: number }

/** Whose terminal is shown: a task's, the one of the phase's plan (no task), or a fix's. */
export interface Focus {
  phase: number
  task: string | null
  fix?: number
}

export type TaskView = Omit<TaskRow, 'apiId' | 'sessionId' | 'model' | 'file' | 'rework'> & {
  /** "VASK-7" */
  label: string
  file: string | null
}

export interface PhaseView
  extends Pick<PhaseRow, 'goal' | 'branch' | 'checks' | 'commits' | 'startedAt' | 'finishedAt'> {
  id: string
  number: number
  name: string
  status: PhaseStatus
  features: string[]
  exitCriteria: string[]
  tasks: TaskView[]
  pullRequest: Omit<PhasePullRequest, 'nodeId'> | null
  costUsd: number
  /** The agent that built it. */
  agent: string | null
}

/** A phase of an iteration that is over. What the log told of it isn't read again. */
export interface EarlierPhase extends PhaseView {
  iteration: number
}

export interface ReturnFixTask {
  id: string
  name: string
  status: TaskStatus
  commit: string | null
  reason: string | null
  findingId: string | null
}

/** The phase that mends what later stages have found. */
export interface ReturnFixRound {
  id: string
  number: number
  name: string
  status: Phase['status']
  tasks: ReturnFixTask[]
  testingStage: number | null
}

export interface LoopReturnView extends Pick<LoopReturn, 'maxAttempts'> {
  /** The number of the stage that sent the work back. */
  from: number
  attempt: number
  reasons: string[]
  fixTasks: number
}

/** An iteration that has nothing to build yet. `plan` is the build plan of an earlier one; null: the template has none. */
export interface UnplannedIteration {
  iteration: number
  plan: { number: number; name: string; artifactName: string; fromIteration: number | null } | null
}

export interface Stage06View extends Omit<AuthoredView, 'failure'> {
  /** The template has no build plan, so everything is built in one phase. */
  singlePhase: boolean
  unplanned: UnplannedIteration | null
  phase: Stage06Phase
  phases: PhaseView[]
  /** The number of the phase that is built or reviewed. Once all are merged, the last one's; null after the stage's approval. */
  current: number | null
  working: Stage06Working | null
  pausing: boolean
  paused: boolean
  waiting: Waiting | null
  options: Stage06Options
  focus: Focus | null
  terminal: TrackerLine[]
  /** Tokens and costs of what is in focus. */
  tokens: number
  costUsd: number
  totalCostUsd: number
  base: string
  repositoryUrl: string | null
  settings: Stage06Settings
  /** An error of git or GitHub that is no reason to stop. */
  gitError: string | null
  recovery: Recovery | null
  /** The user has to say which of their uncommitted files belong to what they have mended by hand. */
  asksForFiles: boolean
  fixes: ReturnFixRound | null
  interrupted: { run: number; reason: string } | null
  /** How the current phase's pull request stands. */
  report: PullRequestReport | null
  /** The attempt at mending a pull request that is shown. */
  fix: (PrFixRow & { phase: number }) | null
  loopReturn: LoopReturnView | null
}

/** What the screen sends to approve a phase. */
export interface PhaseApproval {
  phase: number
  note?: string | null
  /** False: the next phase waits for "Start". */
  continueNext?: boolean
}
