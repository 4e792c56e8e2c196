// What the work on phase branches takes and gives.

import type { CommitMessage, StageTarget } from '../stage-branches/records'

export interface PhaseTarget extends StageTarget {
  /** As the pipeline service numbers and names it. */
  phase: {
    number: number
    name: string
    /** The phase is entered for the first time: what stands on its branch is another's, with the same number and name. */
    isNew?: boolean
    /** What others have pushed to it may conflict: whoever enters is about to settle that. */
    mayConflict?: boolean
    /** A new one builds on these. */
    earlierPhases?: readonly MergedPhase[]
    /** The last known commit of each phase's branch. One that lacks it was left behind by another computer. */
    knownTips?: Readonly<Record<string, string>>
  }
}

export interface MergedPhase {
  number: number
  name: string
  /** The commit that brought it onto the base branch. */
  commit: string
  /** By a pull request, which may have made another commit of it: the remote has it. */
  isPublished?: boolean
}

export interface PhaseCommitMessage extends CommitMessage {
  /** The id of the task that was worked on. */
  task?: string | null
}

export interface CommitStats {
  at: string
  additions: number
  deletions: number
  files: string[]
}

export interface PhaseCommit {
  commit: ({ sha: string; subject: string; pushed: boolean } & CommitStats) | null
  pushError: string | null
}

/** What merging the base branch into the phase branch would bring. */
export interface PhaseConflicts {
  base: string
  /** Commits of the base branch that the phase branch lacks. */
  behind: number
  conflicts: PhaseConflict[]
}

export interface PhaseConflict {
  path: string
  /** How many places; null when they can't be counted. */
  hunks: number | null
  reason: string
  /** Written by a package manager, which can write it again. */
  lockfile: boolean
}
