// What is done with projects and runs beyond what the service does: this computer keeps logins, files and work of its own.

import { parseGitUrl } from '../../common/repositories'
import { kindOf } from '../../common/stage-kinds'
import { fail, type Result } from '../core/result'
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

/** A password in the repository's address stays on this computer: everybody in the workspace reads the address. */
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

/** To another address of its repository. The clones follow when they are next needed, on each computer. */
export async function moveProject(id: string, given: string): Promise<Result<Project>> {
  const address = await keepLogin(text(given))
  if (!address.ok) return address
  const onGitHub = githubRepo(address.data)
  const repository = onGitHub
    ? { name: onGitHub, url: `https://${GITHUB_HOST}/${onGitHub}` }
    : parseGitUrl(address.data)
  const { name = '', url = address.data } = repository ?? {}
  const moved = await service.updateProject(text(id), {
    repository: { repositoryName: name, repositoryUrl: url },
  })
  if (!moved.ok) return moved
  if (moved.data.facts.repositoryUrl !== url) {
    return fail('move_unsupported', 'The Pipeline API can’t change a repository’s address yet. Update it.')
  }
  forgetAddress(text(id))
  return moved
}

/** The work of its stages on this computer ends with it. */
export async function deleteProject(id: string): Promise<Result<null>> {
  const deleted = await service.deleteProject(text(id))
  if (!deleted.ok) return deleted
  await haltStages(text(id))
  service.removeStageFiles(text(id))
  forgetCheckout(text(id))
  return deleted
}

export async function cancelRun(id: string): Promise<Result<Run>> {
  const canceled = await service.cancelRun(text(id))
  if (!canceled.ok) return canceled
  const { projectId, id: runId } = canceled.data
  const kind = await kindOfRun(canceled.data)
  const newest = kind && driverOf(kind)?.peek(projectId)?.run
  // One that waits for its review may have been followed by another, whose work goes on.
  if (kind && (!newest || newest.id === runId)) await haltStages(projectId, kind)
  return canceled
}

export async function kindOfRun({ projectId, stageNumber }: Run): Promise<StageKind | null> {
  const stages = await service.getStages(projectId)
  const stage = stages.ok && stages.data.find(({ number }) => number === stageNumber)
  return stage ? kindOf(stage) : null
}
