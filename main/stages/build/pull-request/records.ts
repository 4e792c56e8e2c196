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
  /** The telling lines of a failure. */
  excerpt: TrackerLine[] | null
  /** Run by GitHub Actions, so it can be run again. */
  actions: boolean
}

export interface CiSummary {
  state: 'none' | 'failure' | 'pending' | 'success'
  total: number
  passed: number
  /** Skipped checks count among those that passed, too: they hold nothing up, but nothing has run. */
  skipped?: number
  failed: number
  running: number
  provider: string | null
  runNumber: number | null
  durationMs: number | null
  /** Why the checks can't be told; they may have failed. */
  unread?: string
  /** None of the checks runs, but GitHub hasn't said yet that CI is over: failed ones can't be run again before. */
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
  /** How many commits of the base branch are missing. */
  behindBy: number | null
  conflicts: PhaseConflict[]
  ci: CiSummary
  /** Failed ones first. */
  checks: CheckEntry[]
  /** How many reviewers say so. `unread`: why they can't be told; somebody may want changes. */
  review: { approvals: number; changesRequested: number; unread?: string }
  problems: string[]
  /** Changes when there is something new to show. */
  signature: string
  canRerun: boolean
  canFix: boolean
  checkedAt: string
}
