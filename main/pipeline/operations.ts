// Operations on projects and runs that take more than a request to the service: this computer has logins, files and
// work that belong to them.

import { parseGitUrl } from '../../common/repositories'
import { kindOf } from '../../common/stage-kinds'
import type { Result } from '../core/result'
import {
  forgetAddress,
  forgetCheckout,
  forgetNewRepository,
  GITHUB_HOST,
  githubRepo,
  keepLogin,
} from '../git'
import * as service from '../session'
import type { NewProjectInput, Project, Run, StageKind } from '../session/records'
import { driverOf, haltStages } from './stage-drivers'

const text = (value: unknown) => String(value ?? '')

/**
 * Creates a project. A password in the repository's address stays on this computer, since everybody in the workspace
 * can read the address.
 */
export async function createProject(input: NewProjectInput): Promise<Result<Project>> {
  const address = await keepLogin(text(input?.source?.repositoryUrl))
  if (!address.ok) return address
  const created = await service.createProject({
    ...input,
    source: { ...input.source, repositoryUrl: address.data },
  })
  if (created.ok) forgetNewRepository(text(input.source.repositoryName))
  return created
}

/** Gives the project another address of its repository. Each computer moves its clone when it next needs it. */
export async function moveProject(id: string, newAddress: string): Promise<Result<Project>> {
  const address = await keepLogin(text(newAddress))
  if (!address.ok) return address

  const githubName = githubRepo(address.data)
  const repository = githubName
    ? { name: githubName, url: `https://${GITHUB_HOST}/${githubName}` }
    : parseGitUrl(address.data)
  const { name = '', url = address.data } = repository ?? {}

  const moved = await service.updateProject(text(id), {
    repository: { repositoryName: name, repositoryUrl: url },
  })
  if (moved.ok) forgetAddress(text(id))
  return moved
}

/** Deletes a project, and ends the work of its stages on this computer. */
export async function deleteProject(id: string): Promise<Result<null>> {
  const deleted = await service.deleteProject(text(id))
  if (!deleted.ok) return deleted
  await haltStages(text(id))
  service.removeStageFiles(text(id))
  forgetCheckout(text(id))
  return deleted
}

/** Cancels a run, and ends the work on it here. */
export async function cancelRun(id: string): Promise<Result<Run>> {
  const canceled = await service.cancelRun(text(id))
  if (!canceled.ok) return canceled
  const { projectId, id: runId } = canceled.data
  const kind = await kindOfRun(canceled.data)
  const newest = kind && driverOf(kind)?.peek(projectId)?.run
  // The stage may have begun a newer run while the canceled one waited for its review. That work goes on.
  const mayBeWorkedOn = !newest || newest.id === runId
  if (kind && mayBeWorkedOn) await haltStages(projectId, kind)
  return canceled
}

export async function kindOfRun({ projectId, stageNumber }: Run): Promise<StageKind | null> {
  const stages = await service.getStages(projectId)
  const stage = stages.ok && stages.data.find(({ number }) => number === stageNumber)
  return stage ? kindOf(stage) : null
}
