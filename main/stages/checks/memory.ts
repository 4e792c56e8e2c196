// What the testing stage remembers of a project while the application runs.

import type { TestingOverrides, TestingPolicy } from '../../core/bridge/testing-policy'
import type { Artifact, Stage } from '../../session/records'
import type { StageRecord } from '../common/record'
import type { Found } from '../common/records'
import type { CheckDefinition, CheckState } from './definition'
import type {
  Commit,
  FixState,
  LiveTerminal,
  LoggedEvent,
  ReviewCarry,
  Stage07Job,
  Stage07Working,
} from './records'
import type { RepoFacts } from './repository/records'

export interface Stage07Memory extends StageRecord {
  working: Stage07Working | null
  /** The stage that must be approved before. */
  upstream: Stage | null
  /** The name of the features document. */
  featuresDoc: string
  /** The planned suite. */
  defs: CheckDefinition[]
  /** The newest run's checks, in the order of all definitions. */
  checks: CheckState[]
  /** The newest run's events. */
  events: LoggedEvent[]
  /** How many of them the checks are as new as. */
  results: number
  /** By the finding's id. */
  fixes: Map<string, FixState>
  queue: Stage07Job[]
  /** "owner/name" */
  github: string | null
  /** The base branch. */
  base: string
  repo: RepoFacts | null
  /** Packages that couldn't be installed, by their folder. `of`: the files that it was tried with. */
  lacks: Map<string, { of: string; found: Found }>
  /** The coding agent's product name. */
  agent: string
  commit: Commit | null
  /** Files that a fix has left changed that was stopped. They belong to the next one. */
  left: string[]
  /** The state of the code on the stage's branch, as last read. What is approved must have been checked in this one. */
  code: string | null
  /** What of it isn't committed: an approval commits it, whoever has written it. */
  pending: string[]
  live: LiveTerminal | null
  /** For the job in hand: stopping a fix stops only this. */
  jobController: AbortController | null
  buildResult: Artifact | null
  /** While the new run's checks get their records, and what counts of earlier runs is read. It never fails. */
  takingOn: Promise<unknown> | null
  /** The reasons of earlier dismissals, by the findings' fingerprints. */
  carry: Map<string, string>
  reviewCarry: ReviewCarry | null
  gitError: string | null
  /** For whatever runs next. */
  policy: TestingPolicy
  /** What the newest run's results came about with, whatever was set since, and on whichever computer. */
  testedWith: TestingPolicy | null
  /** What the newest run runs with. */
  override: TestingOverrides | null
  /** For the next new run. */
  nextOverride: TestingOverrides | null
}
