// Delays commits of edits, so that several quick edits get one commit.

import { activeWorkspaceId, inWorkspace } from '../../session'

const DELAY_MS = 4000

type Job = () => Promise<unknown>

/** The jobs that wait for their time, by their ids. */
const scheduled = new Map<string, { timer: NodeJS.Timeout; job: Job }>()

/** Runs the job after a pause. It replaces one with the same id that is still waiting. */
export function commitLater(id: string, job: Job, delay = DELAY_MS): void {
  clearTimeout(scheduled.get(id)?.timer)
  const workspace = activeWorkspaceId()
  const timer = setTimeout(() => void commitNow(id), delay)
  scheduled.set(id, { timer, job: () => inWorkspace(workspace, job) })
}

/** Runs the waiting job with this id at once, if there is one. The job reports its failures itself. */
export async function commitNow(id: string): Promise<void> {
  const waiting = scheduled.get(id)
  if (!waiting) return
  clearTimeout(waiting.timer)
  scheduled.delete(id)
  await waiting.job().catch(() => {})
}
