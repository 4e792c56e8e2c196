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

/** For so long, the outcome of a comparison is shown without comparing again. */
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

const missingProject = () => fail('validation_failed', 'Which project?')
const noCheckout = () => fail('invalid_state', `This project has no checkout on ${OS.thisDevice} yet.`)

/** How the project and its pipeline file compare. An answer that is a little old is good enough, unless `refresh` is set. */
async function state(projectId: string, refresh: boolean): Promise<Result<PipelineFileState>> {
  if (!projectId) return missingProject()
  const last = lastState(projectId)
  const isFresh = last.checkedAt !== null && Date.now() - Date.parse(last.checkedAt) < FRESH_MS
  // Without a checkout there was nothing to compare, but there may be one by now.
  const wasCompared = Boolean(last.checkout) && !last.busy && !last.error
  return ok(isFresh && wasCompared && !refresh ? last : await syncNow(projectId))
}

/**
 * Changes the project's pipeline to what the file says. `digest` stands for the file that the user has reviewed: no
 * other is applied.
 */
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
  // Compares them again at once, so that the screens see what the change has come to.
  schedule(projectId, 0)
  return applied
}

/** Replaces the file by the project's pipeline. `blob` stands for the file that the user has seen: no other is replaced. */
async function keepPlovin(projectId: string, blob: string | null): Promise<Result<PipelineFileState>> {
  if (!projectId) return missingProject()
  const state = await syncNow(projectId, { blob })
  if (state.error) return fail('git_failed', state.error)
  // Either it was replaced, or somebody has made a newer version, which the user is shown now.
  const isOther = state.status === 'in_sync' || (state.file?.blob ?? null) !== blob
  return isOther || state.canWrite
    ? ok(state)
    : fail('forbidden', `Your role in this workspace doesn’t let you change ${PIPELINE_FILE_PATH}.`)
}
