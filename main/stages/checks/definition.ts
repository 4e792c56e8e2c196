// What a check is, and what it works with.

import type { CheckKey } from '../../../common/checks'
import type { Env } from '../../core/platform'
import type { ChildRunResult } from '../../core/process'
import type { Project, RunCheck } from '../../session/records'
import type { FindingRecord, NewFinding } from '../common/records'
import type { Answer, Ask, ChosenAgent } from '../common/turn'
import type {
  CheckConfig,
  CheckOutcome,
  CheckOutput,
  Commit,
  LineLevel,
  LlmReviewContext,
  OutputLine,
  ReviewMeta,
} from './records'
import type { RepoFacts } from './repository/records'

export interface CheckDefinition {
  key: CheckKey
  /** Under which the pipeline service keeps it, and finds it again. */
  name: string
  toolId: string
  /** Until it has run. `agent` is the product's name. */
  tool(repo: RepoFacts, agent: string): string
  /** While it waits, in place of the tool. */
  queued?(repo: RepoFacts, featuresDoc: string): string
  /** What changes in the folder meanwhile is the user's. */
  onlyReads?: boolean
  run(context: CheckContext): Promise<CheckOutcome>
}

export interface ExecOptions {
  /** Shows the command and its output in the check's terminal. Without it, it does. */
  echo?: boolean
  /** The checks' own environment without it. */
  env?: Env
  /** The checkout without it. */
  cwd?: string
  timeoutMs?: number
  onLine?(text: string): void
  /** Ends the program before its time, as `run` does: its result comes all the same. */
  signal?: AbortSignal
}

export interface CheckContext {
  repo: RepoFacts
  /** For the project's own tools. */
  env: Env
  /** For the tools of this computer. */
  shellEnv: Env
  stageTools: readonly string[]
  /** Where the features document may stand. */
  featuresDocs: readonly string[]
  runId: string
  signal: AbortSignal
  /** The folder for what the tools write, by its full path. */
  reports: string
  /** The checkout as people see it. */
  display: string
  project: { id: string; name: string; stages: Project['stages'] }
  /** "owner/name" */
  repository: string
  commit: Commit | null
  /** What earlier attempts have found, and nobody has decided about. */
  open?: readonly NewFinding[]
  timeoutMs: number
  /** Only for the review. */
  llm?: LlmReviewContext
  /** Only for the review. */
  reviewer?: Reviewer
  /** What checks have written into the checkout. Folders stand for all below them. */
  written(): Promise<readonly string[]>
  /** `work` gets a folder with all that a merge would bring, and nothing else: no packages, no builds. It is gone afterwards. */
  asMerged<T>(work: (folder: string) => Promise<T>): Promise<T>
  log(text: string, level?: LineLevel): void
  /** What the check is doing, and how far it is, from 0 to 1. */
  progress(sub: string | null, fraction?: number | null): void
  /** Everything that the program has started ends with it. */
  exec(file: string, args: readonly string[], options?: ExecOptions): Promise<ChildRunResult>
}

/** What the review does in the checkout that the runner holds. */
interface Reviewer {
  /** One turn of the stage's agent. */
  ask(askOf: (agent: ChosenAgent) => Ask): Promise<Answer>
  /** After a kill, the same question about the same files has its answer at once. */
  once<T extends Answer>(question: unknown, ask: () => Promise<T>): Promise<T>
  /** The files that differ from this commit, committed or not. */
  changed(since: string): Promise<string[]>
}

export interface CheckState {
  def: CheckDefinition
  /** The pipeline service's. */
  id: string | null
  status: RunCheck['status']
  summary: string | null
  sub: string | null
  tool: string
  progress: number | null
  durationMs: number | null
  startedAt: string | null
  /** The last attempt was stopped. */
  canceled: boolean
  findings: FindingRecord[]
  output: CheckOutput | null
  config: CheckConfig | null
  costUsd: number
  /** The newest attempt's output, as far as this process knows it. */
  lines: OutputLine[]
  attempt: number
  review: ReviewMeta | null
  /** The state of the code that the last attempt ran on; null: it didn't get that far. */
  code: string | null
  /** The findings of an attempt that couldn't look, by id: the next one takes their place. */
  blind: string[]
  /** The findings whose tests no longer run, by id. */
  lost: string[]
}
