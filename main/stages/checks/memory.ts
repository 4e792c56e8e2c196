// What the testing stage remembers of a project while the application runs.

import type { UsersFile } from '../../../common/own-work'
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
  /** The stage that must be approved before testing can begin. Null: there is none. */
  upstream: Stage | null
  /** The name of the features document: "PRODUCT.md" */
  featuresDoc: string
  /** The checks that a new run would have. */
  defs: CheckDefinition[]
  /** The newest run's checks, in the order of the suite. */
  checks: CheckState[]
  /** The newest run's events. */
  events: LoggedEvent[]
  /** How many of the events that begin or end a check had happened when `checks` was read from the service. */
  resultEvents: number
  /** What became of each fix, by the finding's id. */
  fixes: Map<string, FixState>
  /** What is asked for and hasn't begun yet. */
  queue: Stage07Job[]
  /** "owner/name". Null: the repository isn't on GitHub. */
  github: string | null
  /** The base branch. */
  base: string
  repo: RepoFacts | null
  /**
   * Why packages couldn't be installed, by the folder in the checkout. `of` is a digest of the files that the install went by: it is
   * tried again once they have changed.
   */
  failedInstalls: Map<string, { of: string; found: Found }>
  /** The coding agent's product name. */
  agentName: string
  commit: Commit | null
  /** Files that a stopped fix has left changed. The next fix goes on with them. */
  leftFiles: string[]
  /** Identifies the state of the code on the stage's branch, as last read. Only results of this code can be approved. */
  code: string | null
  /** Files that nobody has committed. An approval commits them, whoever has written them. */
  pending: string[]
  /** The files that the user has changed and not committed. Those that don't belong to the product stay out of the merge. */
  usersFiles: UsersFile[]
  /** The terminal of the check or fix that runs now. */
  live: LiveTerminal | null
  /** Stops the current job alone, and not the whole pass. */
  jobController: AbortController | null
  /** The stage's document, Build-result.md. */
  buildResult: Artifact | null
  /** Ends when a new run's checks have their records, and the decisions of earlier runs have been read. It never rejects. */
  runPreparation: Promise<unknown> | null
  /** Why findings were dismissed in earlier runs, by fingerprint. The same findings stay dismissed in this run. */
  carry: Map<string, string>
  /** The last review of an earlier run, which the next one goes on from. */
  reviewCarry: ReviewCarry | null
  /** Which files a merge would leave out, in a sentence for people. Null: none. */
  gitError: string | null
  /** The testing settings for whatever runs next. */
  policy: TestingPolicy
  /** The settings that the newest run was tested with. They may have been changed since, or be another computer's. */
  testedWith: TestingPolicy | null
  /** Settings that were chosen for the newest run alone. */
  override: TestingOverrides | null
  /** Settings that were chosen for the next new run alone. */
  nextOverride: TestingOverrides | null
}
