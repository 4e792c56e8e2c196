// When a project and its pipeline file are compared: one comparison of a project at a time, and a little later after
// work that may have changed either.

import { activeWorkspaceId, inDrive, inWorkspace } from '../../session'
import type { PipelineFileState } from './records'
import { publishChange } from './states'
import { runSync, type SeenFile } from './sync'

/** Several changes in a row are compared once. */
const DELAY_MS = 2000

const running = new Map<string, Promise<PipelineFileState>>()
/** Projects to compare once more, in the workspace in which that was asked for. */
const again = new Map<string, string | null>()
const timers = new Map<string, NodeJS.Timeout>()

export function schedule(projectId: string, delay = DELAY_MS): void {
  if (!projectId) return
  const workspaceId = activeWorkspaceId()
  clearTimeout(timers.get(projectId))
  const timer = setTimeout(() => {
    timers.delete(projectId)
    void inWorkspace(workspaceId, () => syncNow(projectId))
  }, delay)
  timers.set(projectId, timer.unref())
}

/**
 * Never fails: the state tells. Those who come while it runs share the outcome, and what they know already is looked
 * at afterwards. Replacing the file waits for its turn.
 */
export function syncNow(projectId: string, keep?: SeenFile): Promise<PipelineFileState> {
  const before = running.get(projectId)
  if (before && !keep) {
    again.set(projectId, activeWorkspaceId())
    return before
  }
  const job: Promise<PipelineFileState> = Promise.resolve(before)
    // Often a stage's work has led to it, and may have been stopped since: that is no reason to fail here.
    .then(() => inDrive(null, () => runSync(projectId, keep)))
    .catch((error: Error) => publishChange(projectId, { busy: null, error: error.message }))
    .finally(() => {
      if (running.get(projectId) === job) running.delete(projectId)
      const workspaceId = again.get(projectId)
      if (workspaceId === undefined) return
      again.delete(projectId)
      inWorkspace(workspaceId, () => schedule(projectId, 0))
    })
  running.set(projectId, job)
  return job
}
