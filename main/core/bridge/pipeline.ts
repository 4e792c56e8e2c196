// Projects: their stages, runs, artifacts, iterations and pipeline file. The stages that are worked on through
// this table too, 01 to 06, stand in pipeline-stages.ts.

import type { StageGitState } from '../../git'
import type { ArtifactProducer } from '../../pipeline/files/producers'
import type { ArtifactUploadPick, VersionUpload } from '../../pipeline/files/upload'
import type { PipelineFileState, RepositoryPipelineFile } from '../../pipeline/pipeline-file/records'
import type { RunPage, RunQuery } from '../../session'
import type {
  Artifact,
  ArtifactVersion,
  BacklogItem,
  IntegrationsSummary,
  Iteration,
  NewProjectInput,
  Project,
  ProjectCard,
  Run,
  RunCheck,
  RunLogLine,
  Stage,
  TemplatePlan,
} from '../../session/records'
import type { Result } from '../result'
import { ask, channels, news, under } from './operations'
import {
  Stage01Channels,
  Stage02Channels,
  Stage03Channels,
  Stage04Channels,
  Stage05Channels,
  Stage06Channels,
} from './pipeline-stages'

export const ProjectChannels = channels('pipeline:', {
  listProjects: ask<() => Result<ProjectCard[]>>(),
  createProject: ask<(input: NewProjectInput) => Result<Project>>(),
  getProject: ask<(id: string) => Result<Project>>(),
  updateProject:
    ask<
      (id: string, update: { name?: string; description?: string | null; branch?: string }) => Result<Project>
    >(),
  /** Gives the project another address of its repository. A password in it stays on this computer. */
  moveProject: ask<(id: string, address: string) => Result<Project>>(),
  deleteProject: ask<(id: string) => Result<null>>(),
  pauseProject: ask<(id: string) => Result<Project>>(),
  resumeProject: ask<(id: string) => Result<Project>>(),
  /** What the template's newest version would change in the project. Null: there is no template to follow. */
  getTemplateSync: ask<(id: string) => Result<TemplatePlan | null>>(),
  applyTemplateSync: ask<(id: string, templateVersion: number) => Result<Project>>(),
  /** What would change in the project if it followed another template. */
  getTemplateSwitch: ask<(id: string, templateId: string) => Result<TemplatePlan>>(),
  applyTemplateSwitch: ask<(id: string, templateId: string, templateVersion: number) => Result<Project>>(),
  getStages: ask<(id: string) => Result<Stage[]>>(),
  getArtifacts: ask<(id: string) => Result<Artifact[]>>(),
  getRun: ask<(runId: string) => Result<Run>>(),
  cancelRun: ask<(runId: string) => Result<Run>>(),
  /** Takes the run over from the computer that works on it. */
  takeOver: ask<(runId: string) => Result<Run>>(),
  getRunLogs: ask<(runId: string) => Result<{ lines: RunLogLine[]; truncated: boolean }>>(),
  getChecks: ask<(runId: string) => Result<RunCheck[]>>(),
  /** Null: the stage has begun, and has no run yet. */
  startStage: ask<(projectId: string, stageNumber: number) => Result<Run | null>>(),
  listStageRuns: ask<(projectId: string, stageNumber: number, iteration: number | null) => Result<Run[]>>(),
  listRuns: ask<(query?: RunQuery) => Result<RunPage>>(),
  integrationsSummary: ask<() => Result<IntegrationsSummary>>(),
  listRepositories: ask<(query?: string) => Result<{ id: string; name: string; url: string }[]>>(),
  getArtifactContent: ask<(artifactId: string) => Result<string>>(),
  getArtifactDiff: ask<(artifactId: string, from: number, to: number) => Result<{ patch: string }>>(),
  getArtifactVersions: ask<(artifactId: string) => Result<ArtifactVersion[]>>(),
  /** Each download answers where it was saved. Null: the user has closed the dialog. */
  downloadArtifact: ask<(artifactId: string) => Result<string | null>>(),
  downloadArtifactDiff: ask<(artifactId: string, from: number, to: number) => Result<string | null>>(),
  downloadAllArtifacts: ask<(projectId: string) => Result<string | null>>(),
  downloadPullRequestDiff: ask<(url: string) => Result<string | null>>(),
  pickArtifactFile: ask<() => Result<ArtifactUploadPick | null>>(),
  uploadArtifactVersion: ask<(artifactId: string, input: VersionUpload) => Result<Artifact>>(),
  artifactProducers:
    ask<(projectId: string, artifactIds: string[]) => Result<Record<string, ArtifactProducer>>>(),
  listIterations: ask<(projectId: string) => Result<Iteration[]>>(),
  updateIteration:
    ask<(projectId: string, number: number, change: { targetDate: string | null }) => Result<Iteration>>(),
  /** `force` starts the next iteration though this one isn't released. */
  startIteration: ask<(projectId: string, force: boolean) => Result<Project>>(),
  listBacklog: ask<(projectId: string) => Result<BacklogItem[]>>(),
  createBacklogItem:
    ask<
      (
        projectId: string,
        input: Partial<Pick<BacklogItem, 'kind' | 'title' | 'description'>>,
      ) => Result<BacklogItem>
    >(),
  updateBacklogItem:
    ask<
      (
        projectId: string,
        itemId: string,
        change: Partial<Pick<BacklogItem, 'title' | 'description' | 'kind' | 'status' | 'targetIteration'>>,
      ) => Result<BacklogItem>
    >(),
  deleteBacklogItem: ask<(projectId: string, itemId: string) => Result<null>>(),
  /** Where the stage's work stands on its way to the base branch. */
  stageGit: ask<(projectId: string, stageNumber: number) => Result<StageGitState>>(),
  /** Tries again to commit, push or merge it. */
  stageGitRetry: ask<(projectId: string, stageNumber: number) => Result<StageGitState>>(),
  stageGitEvent: news<(state: StageGitState) => void>(),
  /** Without `refresh`, this may be the outcome of a comparison a few seconds ago. */
  pipelineFileState: ask<(projectId: string, refresh: boolean) => Result<PipelineFileState>>(),
  /** Changes the project to what the file says. `digest` stands for the file that the user has reviewed: no other is applied. */
  applyPipelineFile: ask<(projectId: string, digest: string) => Result<Project>>(),
  /**
   * Replaces the file by the project's pipeline. `blob` is git's id of the file that the user has seen: no other is replaced.
   * Null: they have seen that there is none.
   */
  keepPlovinPipeline: ask<(projectId: string, blob: string | null) => Result<PipelineFileState>>(),
  repositoryPipelineFile: ask<(repository: string, branch: string) => Result<RepositoryPipelineFile>>(),
  pipelineFileEvent: news<(state: PipelineFileState) => void>(),
})

/** The operations of projects, and those of stages 01 to 06, each with its stage before its name: `stage01State`. */
export const PipelineChannels = {
  ...ProjectChannels,
  ...under('stage01', Stage01Channels),
  ...under('stage02', Stage02Channels),
  ...under('stage03', Stage03Channels),
  ...under('stage04', Stage04Channels),
  ...under('stage05', Stage05Channels),
  ...under('stage06', Stage06Channels),
}
