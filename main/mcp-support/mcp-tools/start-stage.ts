// Starts a stage as the button on its screen does.

import { setTimeout as sleep } from 'node:timers/promises'
import { fail, ok, type Result } from '../../core/result'
import { type CommonDriver, driverOf } from '../../pipeline'
import { getProject, getRun } from '../../session'
import type { Run } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { stageIn } from '../../team'

const LOOK_MS = 100
/** How long to wait for the run to begin. */
const PATIENCE_MS = 30_000

type Startable = CommonDriver & { start?(projectId: string): Promise<Result<unknown>> }

/** Answers the new run as soon as it has begun, while its work goes on. Null when the work has begun, but has no run yet. */
export async function startStage(
  projectId: string,
  number: number,
  signal: AbortSignal,
): Promise<Result<Run | null>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const found = stageIn(project.data, number)
  if (!found) return fail('not_found', 'This project has no such stage.')
  const driver: Startable | undefined = driverOf(found.kind)
  const start = driver?.start ?? driver?.begin
  if (!driver || !start) return fail('open_stage', 'Open the stage to start it.')

  // The services are asked for the last run, and not the stage itself: some stages begin to work as soon as they are loaded, and
  // can't be started any more.
  const { lastRunId } = found.stage
  const lastRun = lastRunId ? await getRun(lastRunId) : null
  if (lastRun && !lastRun.ok) return lastRun
  const runBefore = lastRun?.data
  const started = await start(projectId)
  if (!started.ok) return started

  const until = Date.now() + PATIENCE_MS
  while (Date.now() < until && !signal.aborted) {
    const view = driver.peek(projectId)
    const run = view?.run ?? null
    if (run && hasBegun(run, runBefore, Boolean(view?.working))) return ok(run)
    if (!view?.working) {
      const error = view && 'error' in view && typeof view.error === 'string' ? view.error : null
      return fail('invalid_state', error ?? `Stage ${pad2(number)} has nothing to start right now.`)
    }
    await sleep(LOOK_MS)
  }
  return ok(null)
}

/** Some stages go on with their last run rather than begin another one. Such a run only counts while the stage works. */
function hasBegun(run: Run, runBefore: Run | undefined, isWorking: boolean): boolean {
  const hasChanged = run.id !== runBefore?.id || run.status !== runBefore.status
  return hasChanged ? run.status !== 'queued' : isWorking && run.status === 'running'
}
