// Gathers the commits of edits that follow each other quickly.

import { activeWorkspaceId, inWorkspace } from '../../session'

const DELAY_MS = 4000

type Job = () => Promise<unknown>

const scheduledJobs = new Map<string, { timer: NodeJS.Timeout; job: Job }>()

/** Takes the place of the job that waits under the same id. */
export function commitLater(id: string, job: Job, delay = DELAY_MS): void {
  clearTimeout(scheduledJobs.get(id)?.timer)
  const workspace = activeWorkspaceId()
  const timer = setTimeout(() => void commitNow(id), delay)
  scheduledJobs.set(id, { timer, job: () => inWorkspace(workspace, job) })
}

/** Runs what waits, if anything does. The job tells its failures itself. */
export async function commitNow(id: string): Promise<void> {
  const waiting = scheduledJobs.get(id)
  if (!waiting) return
  clearTimeout(waiting.timer)
  scheduledJobs.delete(id)
  await waiting.job().catch(() => {})
}
