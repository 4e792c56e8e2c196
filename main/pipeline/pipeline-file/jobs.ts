// When a project and its pipeline file are compared: one comparison of a project at a time, and a little later after
// work that may have changed either.

import { activeWorkspaceId, inDrive, inWorkspace } from '../../session'
import type { PipelineFileState } from './records'
import { publishChange } from './states'
import { runSync, type SeenFile } from './sync'

/** Several changes in a row are compared once. */
const DELAY_MS = 2000

interface Comparison {
  hasBegun: boolean
  outcome: Promise<PipelineFileState>
}

/** Of each project, the one that was asked for last. */
const newest = new Map<string, Comparison>()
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
 * Never fails: the state tells, and it is never older than the question. Those who come while a comparison runs share
 * the next one. Replacing the file is one of its own.
 */
export function syncNow(projectId: string, keep?: SeenFile): Promise<PipelineFileState> {
  const before = newest.get(projectId)
  if (before && !before.hasBegun && !keep) return before.outcome
  const workspaceId = activeWorkspaceId()
  function compare() {
    job.hasBegun = true
    // Often a stage's work has led to it, and may have been stopped since: that is no reason to fail here.
    return inWorkspace(workspaceId, () => inDrive(null, () => runSync(projectId, keep)))
  }
  const job: Comparison = {
    hasBegun: false,
    outcome: Promise.resolve(before?.outcome)
      .then(compare)
      .catch((error: Error) => publishChange(projectId, { busy: null, error: error.message }))
      .finally(() => newest.get(projectId) === job && newest.delete(projectId)),
  }
  newest.set(projectId, job)
  return job.outcome
}
