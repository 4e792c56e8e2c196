// Decides when a project is compared with its pipeline file. That is done shortly after either may have changed, and
// for each project only once at a time.

import { activeWorkspaceId, inDrive, inWorkspace } from '../../session'
import type { PipelineFileState } from './records'
import { publishChange } from './states'
import { runSync, type SeenFile } from './sync'

/** A comparison waits so long for further changes, so that several in a row need only one. */
const DELAY_MS = 2000

interface Comparison {
  hasBegun: boolean
  outcome: Promise<PipelineFileState>
}

/** The comparison that was last asked for, by project id. */
const newestComparisons = new Map<string, Comparison>()
const timers = new Map<string, NodeJS.Timeout>()

/** Compares the project with its file after a delay. */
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
 * Compares as soon as the running comparison has ended. It never fails: the state tells what went wrong. Whoever asks
 * while a comparison runs may know of newer changes, so they all share the next one. `keep` is the file
 * that the user wants to be replaced by the project's pipeline: that always gets a comparison of its own.
 */
export function syncNow(projectId: string, keep?: SeenFile): Promise<PipelineFileState> {
  const previous = newestComparisons.get(projectId)
  if (previous && !previous.hasBegun && !keep) return previous.outcome
  const workspaceId = activeWorkspaceId()
  function compare() {
    job.hasBegun = true
    // A stage's work has often led to this. When that work has lost its run, the service would refuse its requests, but
    // not these.
    return inWorkspace(workspaceId, () => inDrive(null, () => runSync(projectId, keep)))
  }
  const job: Comparison = {
    hasBegun: false,
    outcome: Promise.resolve(previous?.outcome)
      .then(compare)
      .catch((error: Error) => publishChange(projectId, { busy: null, error: error.message }))
      .finally(() => newestComparisons.get(projectId) === job && newestComparisons.delete(projectId)),
  }
  newestComparisons.set(projectId, job)
  return job.outcome
}
