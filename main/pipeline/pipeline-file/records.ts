// The records of the pipeline file: how it compares with the project's pipeline, and what a new repository brings along.

import type { ChangePlan, FileCheck, FileIssue, PipelineFileSync, PipelineKind } from '../../session/records'

export interface PipelineFileState {
  projectId: string
  /** Where the file lies in the repository. */
  path: string
  /** The pipeline service doesn't keep pipelines in repositories. */
  unsupported: boolean
  /** The path of the checkout, with "~" for the home folder. Null: the repository isn't on this computer. */
  checkout: string | null
  /** The name of the base branch. */
  base: string | null
  /** The file's page on GitHub. */
  fileUrl: string | null
  /** Null until the file was compared. */
  status: FileCheck['status'] | null
  /** The file on the base branch. Null: there is none. */
  file: { blob: string; digest: string | null; issues: FileIssue[]; warnings: FileIssue[] } | null
  /** What would change in the project if it followed the file. Null: nobody has edited the file. */
  plan: ChangePlan | null
  /** When the two were last the same. */
  synced: PipelineFileSync | null
  /** The user's role allows them to change the file. */
  canWrite: boolean
  /** The page of the pull request in which the project's pipeline waits to get into the file. */
  waitsAt?: string
  /** What is being done right now. */
  busy: string | null
  error: string | null
  checkedAt: string | null
}

/** What a repository on GitHub brings along for a project that doesn't exist yet. */
export type RepositoryPipelineFile =
  | { status: 'none' }
  | { status: 'invalid'; message: string; issues: FileIssue[] }
  | {
      status: 'valid'
      content: string
      name: string
      kind: PipelineKind
      stageCount: number
      /** What the file says and the pipeline can't have. It is left out. */
      warnings: FileIssue[]
    }
