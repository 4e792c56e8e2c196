// Keeps what was last found out about each project's pipeline file, and tells the screens of every change.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { push } from '../../core/bridge/handlers'
import { ProjectChannels } from '../../core/bridge/pipeline'
import type { PipelineFileState } from './records'

const states = new Map<string, PipelineFileState>()

export const blankState = (projectId: string): PipelineFileState => ({
  projectId,
  path: PIPELINE_FILE_PATH,
  unsupported: false,
  checkout: null,
  base: null,
  fileUrl: null,
  status: null,
  file: null,
  plan: null,
  synced: null,
  canWrite: false,
  busy: null,
  error: null,
  checkedAt: null,
})

export const lastState = (projectId: string): PipelineFileState =>
  states.get(projectId) ?? blankState(projectId)

export function publish(state: PipelineFileState): PipelineFileState {
  states.set(state.projectId, state)
  push(ProjectChannels.pipelineFileEvent, state)
  return state
}

/** Publishes the last state with some fields changed. */
export const publishChange = (projectId: string, change: Partial<PipelineFileState>): PipelineFileState =>
  publish({ ...lastState(projectId), ...change })
