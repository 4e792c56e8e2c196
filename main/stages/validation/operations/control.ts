// The user's operations on the validation: look at it, start it, cancel it.

import type { ValidationOptions } from '../../../core/bridge/validation'
import { closedRun } from '../../../pipeline'
import { may, patchRun } from '../../../session'
import { runOverride, testingPolicy } from '../../checks'
import { isBusy, newestRun } from '../../common/record'
import { CANCELED_BY_USER, isOpen, putRun } from '../../common/runs'
import { isIdle, refusedElsewhere } from '../../common/work'
import { stopFixing } from '../fix/autopilot'
import { isFixing, type Stage09Memory } from '../memory'
import { phaseOf } from '../record/phase'
import { drive } from '../run/drive'
import { log, store } from '../store'
import { type Answer, refuseRun } from './refuse'

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    async record => {
      if (!isBusy(record) && !isFixing(record)) {
        // The user may have changed the test settings since.
        record.policy = testingPolicy(projectId, record.override)
        await beginQueued(record)
      }
      return store.reply(record)
    },
    { reload },
  )

/** Ids of runs that have begun by themselves on this computer. Each does so only once. */
const startedRunIds = new Set<string>()

/** When the test deployment is approved, a run waits. The first computer that looks at the stage begins it, if its user may. */
async function beginQueued(record: Stage09Memory): Promise<void> {
  const run = newestRun(record)
  const isWaiting = () =>
    run?.status === 'queued' &&
    !record.plan &&
    phaseOf(record) === 'not_started' &&
    !startedRunIds.has(run.id)
  if (!run || !isWaiting() || !(await may('canDeploy'))) return
  // The question took a moment, in which the run may have begun.
  if (isBusy(record) || !isWaiting()) return
  startedRunIds.add(run.id)
  drive(record, { isAsked: false })
}

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

export async function start(projectId: string, options?: ValidationOptions | null): Answer {
  const override = runOverride(options)
  if (!override.ok) return override
  const replan = options?.replan === true
  return store.use(
    projectId,
    record => refuseRun(record) ?? drive(record, { override: override.data, replan }),
    { reload: true },
  )
}

/** Begins a validation for other parts of the application. A run that has only waited begins by itself, so it fails silently. */
export const begin = (projectId: string): Answer =>
  store.use(
    projectId,
    record => refuseRun(record) ?? drive(record, { isAsked: newestRun(record)?.status !== 'queued' }),
    { reload: true },
  )

// ── Stopping ─────────────────────────────────────────────────────────────────────────────────────────────────────

const LONGEST_STOP_MS = 10_000

export const cancel = (projectId: string): Answer =>
  store.use(projectId, async record => {
    const refused = refusedElsewhere(record)
    if (refused) return refused

    if (record.working || isFixing(record)) {
      stopFixing(record)
      store.cancel(projectId)
      store.emit(record)
      // Waits until all work has ended, so that the answer shows the stage at rest.
      await isIdle(record, LONGEST_STOP_MS, () => isBusy(record) || isFixing(record))
      return store.reply(record)
    }

    const run = newestRun(record)
    if (run && isOpen(run)) {
      const canceled = await patchRun(run.id, closedRun(run, CANCELED_BY_USER))
      if (!canceled.ok) return canceled
      putRun(record, canceled.data)
      log(record, run, { type: 'canceled' })
    }
    store.emit(record)
    return store.reply(record)
  })
