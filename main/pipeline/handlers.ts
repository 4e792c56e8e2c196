// Answers the screens about projects, their stages, runs and artifacts. All rules are in the operations.

import { kindOf } from '../../common/stage-kinds'
import { type Answer, handle, push } from '../core/bridge/handlers'
import type { Asked, Form } from '../core/bridge/operations'
import { ProjectChannels } from '../core/bridge/pipeline'
import { device } from '../core/device'
import type { Result } from '../core/result'
import { shell } from '../core/shell'
import { guardWork } from '../core/work-guard'
import { onBaseWork, onState, readStageState, retryStage, runningGitWork } from '../git'
import * as service from '../session'
import type { Project, ProjectCard, Run } from '../session/records'
import { download, downloadAll, downloadDiff, downloadPullRequestDiff } from './files/download'
import { producers } from './files/producers'
import { pickFile, uploadVersion } from './files/upload'
import { cancelRun, createProject, deleteProject, kindOfRun, moveProject } from './operations'
import { pipelineChanged } from './pipeline-changes'
import {
  beginStage,
  cancelStageWork,
  forgetStages,
  isStageReady,
  leaveStages,
  reloadStage,
  stageWork,
} from './stage-drivers'

const text = (value: unknown) => String(value ?? '')

export function registerPipelineHandlers(): void {
  answer(ProjectChannels.listProjects, listProjects)
  answer(ProjectChannels.createProject, createProject)
  answer(ProjectChannels.getProject, service.getProject)
  answer(ProjectChannels.updateProject, service.updateProject)
  answer(ProjectChannels.moveProject, moveProject)
  answer(ProjectChannels.deleteProject, deleteProject)
  answer(ProjectChannels.pauseProject, service.pauseProject)
  answer(ProjectChannels.resumeProject, service.resumeProject)

  answer(ProjectChannels.getTemplateSync, id => service.getTemplateSync(text(id)))
  answer(ProjectChannels.applyTemplateSync, (id, version) =>
    thenCompared(id, service.applyTemplateSync(text(id), Number(version))),
  )
  answer(ProjectChannels.getTemplateSwitch, (id, templateId) =>
    service.getTemplateSwitch(text(id), text(templateId)),
  )
  answer(ProjectChannels.applyTemplateSwitch, (id, templateId, version) =>
    thenCompared(id, service.applyTemplateSwitch(text(id), text(templateId), Number(version))),
  )

  answer(ProjectChannels.getStages, service.getStages)
  answer(ProjectChannels.getRun, service.getRun)
  answer(ProjectChannels.cancelRun, cancelRun)
  answer(ProjectChannels.takeOver, takeOver)
  answer(ProjectChannels.getRunLogs, service.getRunLogs)
  answer(ProjectChannels.getChecks, service.getChecks)
  answer(ProjectChannels.startStage, startStage)
  answer(ProjectChannels.listStageRuns, (id, stage, iteration) =>
    service.listStageRuns(text(id), Number(stage), iteration == null ? null : Number(iteration)),
  )
  answer(ProjectChannels.listRuns, query => service.listRuns(query ?? {}))

  answer(ProjectChannels.listIterations, id => service.listIterations(text(id)))
  answer(ProjectChannels.updateIteration, (id, number, change) =>
    service.updateIteration(text(id), Number(number), change),
  )
  answer(ProjectChannels.startIteration, (id, force) => service.startIteration(text(id), Boolean(force)))
  answer(ProjectChannels.listBacklog, id => service.listBacklog(text(id)))
  answer(ProjectChannels.createBacklogItem, (id, input) => service.createBacklogItem(text(id), input))
  answer(ProjectChannels.updateBacklogItem, (id, itemId, change) =>
    service.updateBacklogItem(text(id), text(itemId), change),
  )
  answer(ProjectChannels.deleteBacklogItem, (id, itemId) => service.deleteBacklogItem(text(id), text(itemId)))

  answer(ProjectChannels.getArtifacts, service.getArtifacts)
  answer(ProjectChannels.getArtifactContent, service.getArtifactContent)
  answer(ProjectChannels.getArtifactDiff, (id, from, to) =>
    service.getArtifactDiff(id, Number(from), Number(to)),
  )
  answer(ProjectChannels.getArtifactVersions, id => service.getArtifactVersions(text(id)))
  handle(ProjectChannels.downloadArtifact, download)
  handle(ProjectChannels.downloadArtifactDiff, downloadDiff)
  handle(ProjectChannels.downloadAllArtifacts, downloadAll)
  handle(ProjectChannels.downloadPullRequestDiff, downloadPullRequestDiff)
  handle(ProjectChannels.pickArtifactFile, pickFile)
  answer(ProjectChannels.uploadArtifactVersion, uploadVersion)
  answer(ProjectChannels.artifactProducers, producers)

  answer(ProjectChannels.stageGit, (id, stage) => readStageState(id, Number(stage)))
  answer(ProjectChannels.stageGitRetry, (id, stage) => retryStage(id, Number(stage)))
  answer(ProjectChannels.integrationsSummary, service.integrationsSummary)
  answer(ProjectChannels.listRepositories, service.listRepositories)

  onState(news => push(ProjectChannels.stageGitEvent, news))
  onBaseWork(pipelineChanged)
  guardWork(() => [...stageWork(), ...runningGitWork()], cancelStageWork)
  shell().app.on('will-quit', cancelStageWork)
  service.onIterationChange(forgetStages)
  service.onAnotherUser(() => leaveStages())
  // Nobody works on for a workspace that they were taken out of.
  service.onRemoved(leaveStages)
}

async function listProjects(): Promise<Result<ProjectCard[]>> {
  const workspaceId = service.activeWorkspaceId()
  const listed = await service.listProjects()
  if (listed.ok) void service.removeFilesOfDeleted(workspaceId, listed.data)
  return listed
}

/** The other computer that works on the run stops, and the stage can go on with it here. */
async function takeOver(id: string): Promise<Result<Run>> {
  const run = await service.getRun(text(id))
  if (!run.ok) return run
  const kind = await kindOfRun(run.data)
  const ready = kind && (await isStageReady(kind, run.data.projectId))
  if (ready?.ok === false) return ready
  const taken = await service.claimDrive(run.data.id, { device: device(), takeOver: true })
  if (!taken.ok) return taken
  await service.inDrive(service.driveMark(taken.data), () => service.endDrive(taken.data.id))
  if (kind) await reloadStage(kind, taken.data.projectId)
  return taken
}

async function startStage(id: string, stageNumber: number): Promise<Result<Run | null>> {
  const stages = await service.getStages(text(id))
  if (!stages.ok) return stages
  const stage = stages.data.find(({ number }) => number === Number(stageNumber))
  return beginStage(stage ? kindOf(stage) : null, text(id))
}

/** The operation takes what the screen has sent. */
const answer = <F extends Form>(
  channel: string & Asked<F>,
  operation: (...args: Parameters<F>) => Answer<F>,
): void => handle(channel, (_, ...args) => operation(...args))

/** The pipeline file in the repository may say something else now. */
async function thenCompared(id: string, applied: Promise<Result<Project>>): Promise<Result<Project>> {
  const project = await applied
  if (project.ok) pipelineChanged(text(id))
  return project
}
