// Projects: their stages, runs, artifacts, iterations and pipeline file. The stages that are worked on through
// this table too, 01 to 06, stand in pipeline-stages.ts.

import type { StageGitState } from '../../git'
import type { IntegrationsSummary } from '../../integrations/records'
import type { ArtifactProducer } from '../../pipeline/files/producers'
import type { ArtifactUploadPick, VersionUpload } from '../../pipeline/files/upload'
import type { PipelineFileState, RepositoryPipelineFile } from '../../pipeline/pipeline-file/records'
import type { RunPage, RunQuery } from '../../session'
import type {
  Artifact,
  ArtifactVersion,
  BacklogItem,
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
import { StageChannels } from './pipeline-stages'

export const ProjectChannels = {
  listProjects: 'pipeline:list-projects',
  createProject: 'pipeline:create-project',
  getProject: 'pipeline:get-project',
  updateProject: 'pipeline:update-project',
  moveProject: 'pipeline:move-project',
  deleteProject: 'pipeline:delete-project',
  pauseProject: 'pipeline:pause-project',
  resumeProject: 'pipeline:resume-project',
  getTemplateSync: 'pipeline:get-template-sync',
  applyTemplateSync: 'pipeline:apply-template-sync',
  getTemplateSwitch: 'pipeline:get-template-switch',
  applyTemplateSwitch: 'pipeline:apply-template-switch',
  getStages: 'pipeline:get-stages',
  getArtifacts: 'pipeline:get-artifacts',
  getRun: 'pipeline:get-run',
  cancelRun: 'pipeline:cancel-run',
  takeOver: 'pipeline:take-over',
  getRunLogs: 'pipeline:get-run-logs',
  getChecks: 'pipeline:get-checks',
  startStage: 'pipeline:start-stage',
  listStageRuns: 'pipeline:list-stage-runs',
  listRuns: 'pipeline:list-runs',
  integrationsSummary: 'pipeline:integrations-summary',
  listRepositories: 'pipeline:list-repositories',
  getArtifactContent: 'pipeline:get-artifact-content',
  getArtifactDiff: 'pipeline:get-artifact-diff',
  getArtifactVersions: 'pipeline:get-artifact-versions',
  downloadArtifact: 'pipeline:download-artifact',
  downloadArtifactDiff: 'pipeline:download-artifact-diff',
  downloadAllArtifacts: 'pipeline:download-all-artifacts',
  downloadPullRequestDiff: 'pipeline:download-pull-request-diff',
  pickArtifactFile: 'pipeline:pick-artifact-file',
  uploadArtifactVersion: 'pipeline:upload-artifact-version',
  artifactProducers: 'pipeline:artifact-producers',
  listIterations: 'pipeline:list-iterations',
  updateIteration: 'pipeline:update-iteration',
  startIteration: 'pipeline:start-iteration',
  listBacklog: 'pipeline:list-backlog',
  createBacklogItem: 'pipeline:create-backlog-item',
  updateBacklogItem: 'pipeline:update-backlog-item',
  deleteBacklogItem: 'pipeline:delete-backlog-item',
  stageGit: 'pipeline:stage-git',
  stageGitRetry: 'pipeline:stage-git-retry',
  stageGitEvent: 'pipeline:stage-git-event',
  pipelineFileState: 'pipeline:pipeline-file-state',
  applyPipelineFile: 'pipeline:apply-pipeline-file',
  keepPlovinPipeline: 'pipeline:keep-plovin-pipeline',
  repositoryPipelineFile: 'pipeline:repository-pipeline-file',
  pipelineFileEvent: 'pipeline:pipeline-file-event',
} as const

export const PipelineChannels = { ...ProjectChannels, ...StageChannels }

export interface ProjectRequests {
  'pipeline:list-projects': () => Result<ProjectCard[]>
  'pipeline:create-project': (input: NewProjectInput) => Result<Project>
  'pipeline:get-project': (id: string) => Result<Project>
  'pipeline:update-project': (
    id: string,
    update: { name?: string; description?: string | null; branch?: string },
  ) => Result<Project>
  /** A password in the address stays on this computer. */
  'pipeline:move-project': (id: string, address: string) => Result<Project>
  'pipeline:delete-project': (id: string) => Result<null>
  'pipeline:pause-project': (id: string) => Result<Project>
  'pipeline:resume-project': (id: string) => Result<Project>

  'pipeline:get-template-sync': (id: string) => Result<TemplatePlan | null>
  'pipeline:apply-template-sync': (id: string, templateVersion: number) => Result<Project>
  'pipeline:get-template-switch': (id: string, templateId: string) => Result<TemplatePlan>
  'pipeline:apply-template-switch': (
    id: string,
    templateId: string,
    templateVersion: number,
  ) => Result<Project>

  'pipeline:get-stages': (id: string) => Result<Stage[]>
  'pipeline:get-artifacts': (id: string) => Result<Artifact[]>
  'pipeline:get-run': (runId: string) => Result<Run>
  'pipeline:cancel-run': (runId: string) => Result<Run>
  'pipeline:take-over': (runId: string) => Result<Run>
  'pipeline:get-run-logs': (runId: string) => Result<{ lines: RunLogLine[]; truncated: boolean }>
  'pipeline:get-checks': (runId: string) => Result<RunCheck[]>
  'pipeline:start-stage': (projectId: string, stageNumber: number) => Result<Run | null>
  'pipeline:list-stage-runs': (
    projectId: string,
    stageNumber: number,
    iteration: number | null,
  ) => Result<Run[]>
  'pipeline:list-runs': (query?: RunQuery) => Result<RunPage>
  'pipeline:integrations-summary': () => Result<IntegrationsSummary>
  'pipeline:list-repositories': (query?: string) => Result<{ id: string; name: string; url: string }[]>

  'pipeline:get-artifact-content': (artifactId: string) => Result<string>
  'pipeline:get-artifact-diff': (artifactId: string, from: number, to: number) => Result<{ patch: string }>
  'pipeline:get-artifact-versions': (artifactId: string) => Result<ArtifactVersion[]>
  'pipeline:download-artifact': (artifactId: string) => Result<string | null>
  'pipeline:download-artifact-diff': (artifactId: string, from: number, to: number) => Result<string | null>
  'pipeline:download-all-artifacts': (projectId: string) => Result<string | null>
  'pipeline:download-pull-request-diff': (url: string) => Result<string | null>
  'pipeline:pick-artifact-file': () => Result<ArtifactUploadPick | null>
  'pipeline:upload-artifact-version': (artifactId: string, input: VersionUpload) => Result<Artifact>
  'pipeline:artifact-producers': (
    projectId: string,
    artifactIds: string[],
  ) => Result<Record<string, ArtifactProducer>>

  'pipeline:list-iterations': (projectId: string) => Result<Iteration[]>
  'pipeline:update-iteration': (
    projectId: string,
    number: number,
    change: { targetDate: string | null },
  ) => Result<Iteration>
  'pipeline:start-iteration': (projectId: string, force: boolean) => Result<Project>
  'pipeline:list-backlog': (projectId: string) => Result<BacklogItem[]>
  'pipeline:create-backlog-item': (
    projectId: string,
    input: Partial<Pick<BacklogItem, 'kind' | 'title' | 'description'>>,
  ) => Result<BacklogItem>
  'pipeline:update-backlog-item': (
    projectId: string,
    itemId: string,
    change: Partial<Pick<BacklogItem, 'title' | 'description' | 'kind' | 'status' | 'targetIteration'>>,
  ) => Result<BacklogItem>
  'pipeline:delete-backlog-item': (projectId: string, itemId: string) => Result<null>

  'pipeline:stage-git': (projectId: string, stageNumber: number) => Result<StageGitState>
  'pipeline:stage-git-retry': (projectId: string, stageNumber: number) => Result<StageGitState>

  'pipeline:pipeline-file-state': (projectId: string, refresh: boolean) => Result<PipelineFileState>
  'pipeline:apply-pipeline-file': (projectId: string, digest: string) => Result<Project>
  'pipeline:keep-plovin-pipeline': (projectId: string, blob: string | null) => Result<PipelineFileState>
  'pipeline:repository-pipeline-file': (repository: string, branch: string) => Result<RepositoryPipelineFile>
}

export interface ProjectPushes {
  'pipeline:stage-git-event': (state: StageGitState) => void
  'pipeline:pipeline-file-event': (state: PipelineFileState) => void
}
