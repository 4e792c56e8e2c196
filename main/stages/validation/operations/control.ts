// What the user has the validation do: begin, and stop.

import type { ValidationOptions } from '../../../core/bridge/validation'
import { closedRun } from '../../../pipeline'
import { may, patchRun } from '../../../session'
import { runOverride, testingPolicy } from '../../checks'
import { isBusy, newestRun } from '../../common/record'
import { CANCELED_BY_USER, isOpen, put } from '../../common/runs'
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
    async r => {
      if (!isBusy(r) && !isFixing(r)) {
        // The settings may be other ones by now.
        r.policy = testingPolicy(projectId, r.override)
        await beginQueued(r)
      }
      return store.reply(r)
    },
    reload,
  )

/** The runs that were begun here without anybody asking. */
const begun = new Set<string>()

/** Somebody has approved the test deployment, perhaps elsewhere: whoever looks first, and may, has it validated. */
async function beginQueued(r: Stage09Memory): Promise<void> {
  const run = newestRun(r)
  const waits = () =>
    run?.status === 'queued' && !r.plan && phaseOf(r) === 'not_started' && !begun.has(run.id)
  if (!run || !waits() || !(await may('canDeploy')) || isBusy(r) || !waits()) return
  begun.add(run.id)
  drive(r, { isAsked: false })
}

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

export async function start(projectId: string, options?: ValidationOptions | null): Answer {
  const override = runOverride(options)
  if (!override.ok) return override
  const replan = options?.replan === true
  return store.use(projectId, r => refuseRun(r) ?? drive(r, { override: override.data, replan }), true)
}

/** For whoever isn't looking at the stage. What nobody has asked for fails in silence. */
export const begin = (projectId: string): Answer =>
  store.use(projectId, r => refuseRun(r) ?? drive(r, { isAsked: newestRun(r)?.status !== 'queued' }), true)

// ── Stopping ─────────────────────────────────────────────────────────────────────────────────────────────────────

const LONGEST_STOP_MS = 10_000

export const cancel = (projectId: string): Answer =>
  store.use(projectId, async r => {
    const refused = refusedElsewhere(r)
    if (refused) return refused
    if (r.working || isFixing(r)) {
      stopFixing(r)
      store.cancel(projectId)
      store.emit(r)
      await isIdle(r, LONGEST_STOP_MS, () => isBusy(r) || isFixing(r))
      return store.reply(r)
    }
    const run = newestRun(r)
    if (run && isOpen(run)) {
      const canceled = await patchRun(run.id, closedRun(run, CANCELED_BY_USER))
      if (!canceled.ok) return canceled
      put(r, canceled.data)
      log(r, run, { type: 'canceled' })
    }
    store.emit(r)
    return store.reply(r)
  })
