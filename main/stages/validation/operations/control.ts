// What the user has the validation do: begin, and stop.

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
        // The settings may be other ones by now.
        record.policy = testingPolicy(projectId, record.override)
        await beginQueued(record)
      }
      return store.reply(record)
    },
    { reload },
  )

/** The runs that were begun here without anybody asking. */
const begun = new Set<string>()

/** Somebody has approved the test deployment, perhaps elsewhere: whoever looks first, and may, has it validated. */
async function beginQueued(record: Stage09Memory): Promise<void> {
  const run = newestRun(record)
  const waits = () =>
    run?.status === 'queued' && !record.plan && phaseOf(record) === 'not_started' && !begun.has(run.id)
  if (!run || !waits() || !(await may('canDeploy')) || isBusy(record) || !waits()) return
  begun.add(run.id)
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

/** For whoever isn't looking at the stage. What nobody has asked for fails in silence. */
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
