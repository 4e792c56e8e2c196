// Answers the screens about projects, their stages, runs and artifacts. All rules are in the operations.

import { kindOf } from '../../common/stage-kinds'
import { type Answer, handle, push } from '../core/bridge/handlers'
import type { Asked, Form } from '../core/bridge/operations'
import { ProjectChannels } from '../core/bridge/pipeline'
import { device } from '../core/device'
import type { Result } from '../core/result'
import { shell } from '../core/shell'
import { guardWork } from '../core/work-guard'
import { onBaseWork, onState, retry, running, state } from '../git'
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
  checkStageReady,
  forgetStages,
  leaveStages,
  reloadStage,
  stageWork,
} from './stage-drivers'

const text = (value: unknown) => String(value ?? '')

export function registerPipelineHandlers(): void {
  answerWith(ProjectChannels.listProjects, listProjects)
  answerWith(ProjectChannels.createProject, createProject)
  answerWith(ProjectChannels.getProject, service.getProject)
  answerWith(ProjectChannels.updateProject, service.updateProject)
  answerWith(ProjectChannels.moveProject, moveProject)
  answerWith(ProjectChannels.deleteProject, deleteProject)
  answerWith(ProjectChannels.pauseProject, service.pauseProject)
  answerWith(ProjectChannels.resumeProject, service.resumeProject)

  answerWith(ProjectChannels.getTemplateSync, id => service.getTemplateSync(text(id)))
  answerWith(ProjectChannels.applyTemplateSync, (id, version) =>
    comparePipelineFileAfter(id, service.applyTemplateSync(text(id), Number(version))),
  )
  answerWith(ProjectChannels.getTemplateSwitch, (id, templateId) =>
    service.getTemplateSwitch(text(id), text(templateId)),
  )
  answerWith(ProjectChannels.applyTemplateSwitch, (id, templateId, version) =>
    comparePipelineFileAfter(id, service.applyTemplateSwitch(text(id), text(templateId), Number(version))),
  )

  answerWith(ProjectChannels.getStages, service.getStages)
  answerWith(ProjectChannels.getRun, service.getRun)
  answerWith(ProjectChannels.cancelRun, cancelRun)
  answerWith(ProjectChannels.takeOver, takeOver)
  answerWith(ProjectChannels.getRunLogs, service.getRunLogs)
  answerWith(ProjectChannels.getChecks, service.getChecks)
  answerWith(ProjectChannels.startStage, startStage)
  answerWith(ProjectChannels.listStageRuns, (id, stage, iteration) =>
    service.listStageRuns(text(id), Number(stage), iteration == null ? null : Number(iteration)),
  )
  answerWith(ProjectChannels.listRuns, query => service.listRuns(query ?? {}))

  answerWith(ProjectChannels.listIterations, id => service.listIterations(text(id)))
  answerWith(ProjectChannels.updateIteration, (id, number, change) =>
    service.updateIteration(text(id), Number(number), change),
  )
  answerWith(ProjectChannels.startIteration, (id, force) =>
    service.startIteration(text(id), { force: Boolean(force) }),
  )
  answerWith(ProjectChannels.listBacklog, id => service.listBacklog(text(id)))
  answerWith(ProjectChannels.createBacklogItem, (id, input) => service.createBacklogItem(text(id), input))
  answerWith(ProjectChannels.updateBacklogItem, (id, itemId, change) =>
    service.updateBacklogItem(text(id), text(itemId), change),
  )
  answerWith(ProjectChannels.deleteBacklogItem, (id, itemId) =>
    service.deleteBacklogItem(text(id), text(itemId)),
  )

  answerWith(ProjectChannels.getArtifacts, service.getArtifacts)
  answerWith(ProjectChannels.getArtifactContent, service.getArtifactContent)
  answerWith(ProjectChannels.getArtifactDiff, (id, from, to) =>
    service.getArtifactDiff(id, Number(from), Number(to)),
  )
  answerWith(ProjectChannels.getArtifactVersions, id => service.getArtifactVersions(text(id)))
  handle(ProjectChannels.downloadArtifact, download)
  handle(ProjectChannels.downloadArtifactDiff, downloadDiff)
  handle(ProjectChannels.downloadAllArtifacts, downloadAll)
  handle(ProjectChannels.downloadPullRequestDiff, downloadPullRequestDiff)
  handle(ProjectChannels.pickArtifactFile, pickFile)
  answerWith(ProjectChannels.uploadArtifactVersion, uploadVersion)
  answerWith(ProjectChannels.artifactProducers, producers)

  answerWith(ProjectChannels.stageGit, (id, stage) => state(id, Number(stage)))
  answerWith(ProjectChannels.stageGitRetry, (id, stage) => retry(id, Number(stage)))
  answerWith(ProjectChannels.integrationsSummary, service.integrationsSummary)
  answerWith(ProjectChannels.listRepositories, service.listRepositories)

  onState(news => push(ProjectChannels.stageGitEvent, news))
  // The pipeline file is on the base branch, so it may be another one after such work.
  onBaseWork(pipelineChanged)
  guardWork(() => [...stageWork(), ...running()], cancelStageWork)
  shell().app.on('will-quit', cancelStageWork)
  // A new iteration begins its stages anew: what they remember of the last one doesn't hold any more.
  service.onIterationChange(forgetStages)
  // Somebody else has signed in: all work ends, in every workspace.
  service.onAnotherUser(() => leaveStages())
  // The user was taken out of a workspace: only their work for that one ends.
  service.onRemoved(leaveStages)
}

async function listProjects(): Promise<Result<ProjectCard[]>> {
  const workspaceId = service.activeWorkspaceId()
  const listed = await service.listProjects()
  if (listed.ok) void service.removeFilesOfDeleted(workspaceId, listed.data)
  return listed
}

/** Takes a run over from the computer that works on it. That one stops, and the stage can go on here. */
async function takeOver(id: string): Promise<Result<Run>> {
  const run = await service.getRun(text(id))
  if (!run.ok) return run
  const kind = await kindOfRun(run.data)
  const ready = kind && (await checkStageReady(kind, run.data.projectId))
  if (ready?.ok === false) return ready

  const claimed = await service.claimDrive(run.data.id, { device: device(), takeOver: true })
  if (!claimed.ok) return claimed
  // The claim is only to stop the other computer. The stage claims the run anew when somebody clicks on "Continue".
  await service.inDrive(service.driveMark(claimed.data), () => service.endDrive(claimed.data.id))
  if (kind) await reloadStage(kind, claimed.data.projectId)
  return claimed
}

async function startStage(id: string, stageNumber: number): Promise<Result<Run | null>> {
  const stages = await service.getStages(text(id))
  if (!stages.ok) return stages
  const stage = stages.data.find(({ number }) => number === Number(stageNumber))
  return beginStage(stage ? kindOf(stage) : null, text(id))
}

/** Answers a channel with an operation that gets what the screen has sent, without the window. */
const answerWith = <F extends Form>(
  channel: string & Asked<F>,
  operation: (...args: Parameters<F>) => Answer<F>,
): void => handle(channel, (_, ...args) => operation(...args))

/** For changes after which the project and the pipeline file in its repository may differ. */
async function comparePipelineFileAfter(
  id: string,
  applied: Promise<Result<Project>>,
): Promise<Result<Project>> {
  const project = await applied
  if (project.ok) pipelineChanged(text(id))
  return project
}
