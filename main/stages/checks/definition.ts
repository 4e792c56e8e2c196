// What a check is made of, what it gets when it runs, and what is remembered of it between its attempts.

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
  /** Shown to people. The pipeline service keeps the check's record under this name. */
  name: string
  /** The tool's id under Integrations. */
  toolId: string
  /** The tool that is likely to run, shown until it has: "ESLint". `agentName` is "Claude Code", for the review. */
  tool(repo: RepoFacts, agentName: string): string
  /** What the row says in place of the tool while the check waits: "vs PRODUCT.md" */
  queued?(repo: RepoFacts, featuresDoc: string): string
  /** The check writes nothing itself, so whatever changes in the checkout meanwhile is the user's work. */
  onlyReads?: boolean
  run(context: CheckContext): Promise<CheckOutcome>
}

export interface ExecOptions {
  /** Whether the check's terminal shows the command and its output. True when missing. */
  echo?: boolean
  /** `CheckContext.env` when missing. */
  env?: Env
  /** The repository's root when missing. */
  cwd?: string
  timeoutMs?: number
  /** Gets each line that the program prints, as it comes. */
  onLine?(text: string): void
  /** Ends the program early. What it has printed until then is its result: nothing is thrown. */
  signal?: AbortSignal
}

export interface CheckContext {
  repo: RepoFacts
  /** The environment for tools that the product has installed itself: they come first on the search path. */
  env: Env
  /** The environment for tools of this computer, as git and Docker. */
  shellEnv: Env
  /** The ids of the tools that the stage has chosen under Integrations. */
  stageTools: readonly string[]
  /** Paths in the checkout where the features document may stand. */
  featuresDocs: readonly string[]
  runId: string
  signal: AbortSignal
  /** Full path of the folder for the tools' reports. */
  reports: string
  /** The checkout's path as people are shown it: "~/shop" */
  display: string
  project: { id: string; name: string; stages: Project['stages'] }
  /** "owner/name" */
  repository: string
  commit: Commit | null
  /** Open findings of earlier attempts, as far as an agent can fix them. */
  openFindings?: readonly NewFinding[]
  /** The testing time limit, for each program that the check runs. */
  timeoutMs: number
  /** Only the LLM review has this: which round it is, and what the last one found. */
  llm?: LlmReviewContext
  /** Only the LLM review has this: the agent that reviews. */
  reviewer?: Reviewer
  /** What the product's own test command has run on this code, in the check of the unit tests. */
  testedByCommand(): Promise<TestedByCommand>
  /** Paths in the checkout that checks have written. A folder stands for all that is in it. */
  writtenByChecks(): Promise<readonly string[]>
  /** Files in the checkout that the user keeps for themselves: they are no part of the product, and no other computer may get them. */
  keptByUser(): Promise<readonly string[]>
  /**
   * Runs `work` in a copy of the product as an approval would merge it: without installed packages and builds. The copy is removed
   * afterwards.
   */
  asMerged<T>(work: (folder: string) => Promise<T>): Promise<T>
  /** Adds a line to the check's terminal. */
  log(text: string, level?: LineLevel): void
  /** Shows what the check is doing ("building"), and how far it is, from 0 to 1. */
  progress(sub: string | null, fraction?: number | null): void
  /** Runs a program. Whatever the program has started ends with it. */
  exec(file: string, args: readonly string[], options?: ExecOptions): Promise<ChildRunResult>
}

export interface TestedByCommand {
  /** Settings of Playwright whose tests have all run, by their paths in the repository. */
  uiTests: readonly string[]
  /** Whether the whole command has passed. */
  hasPassed: boolean
}

/** What the LLM review can do with the stage's agent and the checkout. */
interface Reviewer {
  /** Has the agent take one turn. */
  ask(askOf: (agent: ChosenAgent) => Ask): Promise<Answer>
  /** Keeps the answer on disk: after a crash, the same question about the same files needn't be paid for again. */
  once<T extends Answer>(question: unknown, ask: () => Promise<T>): Promise<T>
  /** The files that differ from the commit `since`, whether the difference is committed or not. */
  changed(since: string): Promise<string[]>
}

/** One check of the newest run: a row on the stage's screen. */
export interface CheckState {
  def: CheckDefinition
  /** The id of its record in the pipeline service. Null: it has none yet. */
  id: string | null
  status: RunCheck['status']
  summary: string | null
  /** What the row says below the name while the check runs, or when it has found nothing. */
  sub: string | null
  tool: string
  /** From 0 to 1. Null: unknown. */
  progress: number | null
  durationMs: number | null
  startedAt: string | null
  /** The last attempt was stopped. */
  canceled: boolean
  findings: FindingRecord[]
  output: CheckOutput | null
  config: CheckConfig | null
  costUsd: number
  /** What the newest attempt has printed. When it ran on another computer, or before a restart, this is empty until somebody opens it. */
  lines: OutputLine[]
  /** Counts from 1. 0: it has never run. */
  attempt: number
  review: ReviewMeta | null
  /** Identifies the state of the code that the last attempt ran on. Null: the attempt has no result. */
  code: string | null
  /**
   * The last attempt has left out the user's files that aren't part of the product. So it has to run again when they
   * pick others. The other checks have seen all files.
   */
  isOfProduct: boolean
  /** Ids of findings such as "Docker isn’t running", from an attempt that had no result. The next attempt replaces them. */
  provisional: string[]
  /** Ids of open findings whose failed tests no longer run, so that nothing shows whether they are mended. */
  lostTests: string[]
}
