// What the work on stage branches takes and gives.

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
  /** With "~" for the home folder; null when the project isn't on this machine. */
  checkout: string | null
  exists: boolean
  current: boolean
  /** The last commit of the base branch when merged, else of the stage branch. */
  head: { sha: string; subject: string; at: string } | null
  /** What the base branch lacks. */
  commits: number
  /** What the remote lacks, of the base branch when merged; null when it doesn't have the branch. */
  unpushed: number | null
  /** Approved, and its branch is on the base branch or gone. */
  merged: boolean
  /** Neither the stage's branch nor its documents have ever come here. */
  lacks?: boolean
  /** Merged here, and for everybody else as soon as somebody merges the pull request that is listed there. */
  waitsAt?: string | null
  /** Nothing is pushed before the user's first approval. */
  held?: boolean
  branchUrl: string | null
  commitUrl: string | null
  error: string | null
  /** The error may be gone once the address of the repository is corrected. */
  atAddress?: boolean
  busy: string | null
}
