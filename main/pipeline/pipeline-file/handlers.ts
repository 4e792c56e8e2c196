// Answers the screens about the pipeline file of a project's repository.

import { givenText } from '../../../common/json'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { handle } from '../../core/bridge/handlers'
import { ProjectChannels } from '../../core/bridge/pipeline'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import { findCheckout } from '../../git'
import { applyPipelineFile, getProject } from '../../session'
import type { Project } from '../../session/records'
import { onPipelineChange } from '../pipeline-changes'
import { readBaseFile } from './base-file'
import { schedule, syncNow } from './jobs'
import type { PipelineFileState } from './records'
import { repositoryFile } from './repository-file'
import { lastState } from './states'

/** How long a comparison is good for. */
const FRESH_MS = 15_000

export function registerPipelineFileHandlers(): void {
  handle(ProjectChannels.pipelineFileState, (_, id, refresh) => state(givenText(id), refresh === true))
  handle(ProjectChannels.applyPipelineFile, (_, id, digest) => apply(givenText(id), givenText(digest)))
  handle(ProjectChannels.keepPlovinPipeline, (_, id, blob) =>
    keepPlovin(givenText(id), givenText(blob) || null),
  )
  handle(ProjectChannels.repositoryPipelineFile, (_, repository, branch) =>
    repositoryFile(givenText(repository), givenText(branch)),
  )
  onPipelineChange(schedule)
}

const whichProject = () => fail('validation_failed', 'Which project?')
const noCheckout = () => fail('invalid_state', `This project has no checkout on ${OS.thisDevice} yet.`)

async function state(projectId: string, refresh: boolean): Promise<Result<PipelineFileState>> {
  if (!projectId) return whichProject()
  const last = lastState(projectId)
  // Without a checkout there was nothing to compare, and it may have come since.
  const isFresh = last.checkout && last.checkedAt && Date.now() - Date.parse(last.checkedAt) < FRESH_MS
  return ok(isFresh && !refresh && !last.busy && !last.error ? last : await syncNow(projectId))
}

/** The project takes over what the file says, as long as that is what the user has reviewed. */
async function apply(projectId: string, digest: string): Promise<Result<Project>> {
  if (!projectId || !digest) return fail('validation_failed', 'Review the pipeline file first.')
  const checkout = await findCheckout(projectId)
  if (!checkout) return noCheckout()
  const project = await getProject(projectId)
  if (!project.ok) return project
  const file = await readBaseFile(project.data, checkout)
  if (!file.ok) return fail('git_failed', file.error.message)
  const { base, content, commit } = file.data
  const applied =
    content === null
      ? fail('pipeline_file_changed', `${PIPELINE_FILE_PATH} isn’t on ${base} anymore.`)
      : await applyPipelineFile(projectId, { content, digest, commit })
  schedule(projectId, 0)
  return applied
}

/** The file takes over the project's pipeline, as long as it is the one that the user has seen. */
async function keepPlovin(projectId: string, blob: string | null): Promise<Result<PipelineFileState>> {
  if (!projectId) return whichProject()
  const found = await syncNow(projectId, { blob })
  if (found.error) return fail('git_failed', found.error)
  // Somebody else's newer version is shown in its place.
  const isOther = found.status === 'in_sync' || (found.file?.blob ?? null) !== blob
  return isOther || found.canWrite
    ? ok(found)
    : fail('forbidden', `Your role in this workspace doesn’t let you change ${PIPELINE_FILE_PATH}.`)
}
