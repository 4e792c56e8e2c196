// Delays commits of edits, so that several quick edits get one commit.

import { activeWorkspaceId, inWorkspace } from '../../session'

const DELAY_MS = 4000

type Job = () => Promise<unknown>

const scheduledJobs = new Map<string, { timer: NodeJS.Timeout; job: Job }>()

/** Runs the job after a pause. It replaces one with the same id that is still waiting. */
export function commitLater(id: string, job: Job, delay = DELAY_MS): void {
  clearTimeout(scheduledJobs.get(id)?.timer)
  const workspace = activeWorkspaceId()
  const timer = setTimeout(() => void commitNow(id), delay)
  scheduledJobs.set(id, { timer, job: () => inWorkspace(workspace, job) })
}

/** Runs the waiting job with this id at once, if there is one. The job reports its failures itself. */
export async function commitNow(id: string): Promise<void> {
  const waiting = scheduledJobs.get(id)
  if (!waiting) return
  clearTimeout(waiting.timer)
  scheduledJobs.delete(id)
  await waiting.job().catch(() => {})
}
