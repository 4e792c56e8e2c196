// How the pipeline file in a repository stands to the pipeline of the project, as the screens show it.

import type { ChangePlan, FileCheck, FileIssue, PipelineFileSync, PipelineKind } from '../../session/records'

export interface PipelineFileState {
  projectId: string
  /** Where the file lies in the repository. */
  path: string
  /** The pipeline service doesn't keep pipelines in repositories. */
  unsupported: boolean
  /** With "~" for the home folder; null when the project isn't on this machine. */
  checkout: string | null
  base: string | null
  /** The file's page on GitHub. */
  fileUrl: string | null
  /** Null until the file was compared. */
  status: FileCheck['status'] | null
  /** As it is on the base branch; null when it isn't there. */
  file: { blob: string; digest: string | null; issues: FileIssue[]; warnings: FileIssue[] } | null
  /** What following the file would change, when somebody has edited it. */
  plan: ChangePlan | null
  synced: PipelineFileSync | null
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
      /** What of the file is left out. */
      warnings: FileIssue[]
    }
