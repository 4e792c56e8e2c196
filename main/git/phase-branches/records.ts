// The types for the work on phase branches.

import type { CommitMessage, StageTarget } from '../stage-branches/records'

export interface PhaseTarget extends StageTarget {
  /** The phase, with its number and name from the pipeline service. */
  phase: {
    number: number
    name: string
    /**
     * The phase is entered for the first time. If its branch exists, that is from another phase with the same number
     * and name.
     */
    isNew?: boolean
    /** Conflicts with what others have pushed are no failure: the caller is about to resolve them. */
    mayConflict?: boolean
    /** The merged phases that a new one builds on. */
    earlierPhases?: readonly MergedPhase[]
    /**
     * The last commit of each phase, by its branch. When the branch here lacks it, another computer has gone on with
     * the phase.
     */
    knownTips?: Readonly<Record<string, string>>
  }
}

export interface MergedPhase {
  number: number
  name: string
  /** The commit that brought it onto the base branch. */
  commit: string
  /** Merged by a pull request, so the remote has it, maybe as another commit. */
  isPublished?: boolean
}

export interface PhaseCommitMessage extends CommitMessage {
  /** The id of the task that was worked on. */
  task?: string | null
}

export interface CommitStats {
  /** When it was committed. */
  at: string
  additions: number
  deletions: number
  files: string[]
}

export interface FoundCommit extends CommitStats {
  sha: string
  subject: string
  /** Whether the remote has it. Null: there is no remote. */
  pushed: boolean | null
}

export interface PhaseCommit {
  /** Null: nothing had changed. */
  commit: FoundCommit | null
  /** Why the push was refused. Null: it went well. */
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
  /** How many places of the file conflict. Null: they can't be counted. */
  hunks: number | null
  /** "main: Change the price", after the last commit there that has changed the file. For a lockfile it is always the same. */
  reason: string
  /** A package manager writes the file, and can write it anew. */
  lockfile: boolean
}
