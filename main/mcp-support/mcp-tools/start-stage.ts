// Starts a stage as the button on its screen does.

import { setTimeout as sleep } from 'node:timers/promises'
import { fail, ok, type Result } from '../../core/result'
import { type CommonDriver, driverOf } from '../../pipeline'
import { getProject, getRun } from '../../session'
import type { Run } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { stageIn } from '../../team'

const LOOK_MS = 100
const PATIENCE_MS = 30_000

type Startable = CommonDriver & { start?(projectId: string): Promise<Result<unknown>> }

/** The work goes on behind the answer. Null: it has begun, and has no run yet. */
export async function startStage(
  projectId: string,
  number: number,
  signal: AbortSignal,
): Promise<Result<Run | null>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const at = stageIn(project.data, number)
  if (!at) return fail('not_found', 'This project has no such stage.')
  const driver: Startable | undefined = driverOf(at.kind)
  const start = driver?.start ?? driver?.begin
  if (!driver || !start) return fail('open_stage', 'Open the stage to start it.')
  // Not by a look at the stage: that begins some of them, which then refuse to start as busy.
  const { lastRunId } = at.stage
  const newest = lastRunId ? await getRun(lastRunId) : null
  if (newest && !newest.ok) return newest
  const before = newest?.data
  const started = await start(projectId)
  if (!started.ok) return started
  for (const until = Date.now() + PATIENCE_MS; Date.now() < until && !signal.aborted; await sleep(LOOK_MS)) {
    const view = driver.peek(projectId)
    const run = view?.run ?? null
    const isNew = run !== null && (run.id !== before?.id || run.status !== before.status)
    if (run && (isNew ? run.status !== 'queued' : view?.working && run.status === 'running')) return ok(run)
    if (view?.working) continue
    const error = view && 'error' in view && typeof view.error === 'string' ? view.error : null
    return fail('invalid_state', error ?? `Stage ${pad2(number)} has nothing to start right now.`)
  }
  return ok(null)
}
