// The types for the work on stage branches.

import type { Project, Stage } from '../../session/records'
import type { Checkout } from '../checkout-types'

/** The fields of a project and its stages that git's work depends on. */
export interface GitProject {
  id: string
  stages: GitStage[]
  source?: Project['source']
  facts: Pick<Project['facts'], 'branch'>
}
export type GitStage = Pick<Stage, 'number' | 'name' | 'kind' | 'status' | 'artifactName'> & {
  gate: Pick<Stage['gate'], 'approvedAt'> & Partial<Pick<Stage['gate'], 'commits'>>
}

export interface StageTarget {
  project: GitProject
  stage: GitStage
  checkout: Checkout
}

export interface RunRef {
  id: string
  number: number
}

export interface CommitMessage {
  subject: string
  body?: string | null
  run?: RunRef | null
}

/** Where a stage's work stands on its way to the base branch. */
export interface StageGitState {
  projectId: string
  stageNumber: number
  branch: string
  base: string
  /** The folder's path, with "~" for the home folder. Null: the project isn't on this computer. */
  checkout: string | null
  /** The branch exists here. */
  exists: boolean
  /** The branch is checked out. */
  current: boolean
  /** The last commit: of the base branch when the stage is merged, else of its own. */
  head: { sha: string; subject: string; at: string } | null
  /** How many commits the base branch lacks. */
  commits: number
  /**
   * How many commits still have to be pushed: of the base branch when the stage is merged, else of its own. Null: the remote
   * has no such branch.
   */
  unpushed: number | null
  /** The stage is approved, and its branch is merged or gone. */
  merged: boolean
  /** The stage was approved on another computer, and its work was never pushed. */
  lacks?: boolean
  /** A page of GitHub with the pull request that the work waits in until somebody merges it. */
  waitsAt?: string | null
  /** Nothing is pushed yet: the repository was there before its project, and the user hasn't approved anything so far. */
  held?: boolean
  /** The repository has no remote, so there is nowhere to push to. */
  isOnlyHere?: boolean
  branchUrl: string | null
  commitUrl: string | null
  error: string | null
  /** The error may come from a wrong address of the repository. */
  atAddress?: boolean
  /** What git is doing for the stage at the moment. */
  busy: string | null
}
