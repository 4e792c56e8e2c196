// How a phase's pull request stands on GitHub.

import type { TrackerLine } from '../../../../common/agent-lines'
import type { PhaseConflict } from '../../../git'

export type CheckState = 'failed' | 'running' | 'queued' | 'passed' | 'skipped'

export interface CheckEntry {
  id: string
  name: string
  state: CheckState
  durationMs: number | null
  url: string | null
  /** The lines of its log that tell why it has failed. Null: there are none. */
  excerpt: TrackerLine[] | null
  /** Run by GitHub Actions, so it can be run again. */
  actions: boolean
}

export interface CiSummary {
  state: 'none' | 'failure' | 'pending' | 'success'
  total: number
  passed: number
  /** Skipped checks are counted in `passed` as well, because they hold nothing up. */
  skipped?: number
  failed: number
  /** With those that are queued. */
  running: number
  /** "GitHub Actions" */
  provider: string | null
  runNumber: number | null
  durationMs: number | null
  /** Why some or all checks couldn't be read. They may have failed. */
  unread?: string
  /** No check is running, but GitHub hasn't ended the whole run yet. Until then, failed checks can't be run again. */
  ending?: boolean
}

export interface PullRequestReport {
  /** The number of the phase. */
  phase: number
  number: number
  url: string
  title: string
  head: string
  base: string
  headSha: string
  state: 'open' | 'closed' | 'merged'
  draft: boolean
  commits: number
  additions: number
  deletions: number
  files: number
  mergeable: 'clean' | 'conflicts' | 'behind' | 'blocked' | 'unknown'
  /** How many commits of the base branch are missing. Null: nobody has counted them, as when nothing has diverged. */
  behindBy: number | null
  conflicts: PhaseConflict[]
  ci: CiSummary
  /** Failed ones first. */
  checks: CheckEntry[]
  /** How many reviewers approve, and how many want changes. `unread`: why the reviews couldn't be read. */
  review: { approvals: number; changesRequested: number; unread?: string }
  /** What stands in the way of merging, for the user: "2 conflicts with main" */
  problems: string[]
  /**
   * Changes with the commit, and whenever something else stands in the way of merging. The screen opens the report by itself for a
   * signature that the user hasn't seen.
   */
  signature: string
  canRerun: boolean
  canFix: boolean
  checkedAt: string
}
