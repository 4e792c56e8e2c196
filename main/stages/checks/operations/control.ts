// The operations by which the user starts the checks, has them go on or run again, and stops them.

import { plural } from '../../../../common/amounts'
import { isClosedRun } from '../../../../common/runs'
import type { StartOptions } from '../../../core/bridge/testing'
import type { TestingOverrides } from '../../../core/bridge/testing-policy'
import { OS } from '../../../core/platform'
import { about, fail, newFailure, type Result } from '../../../core/result'
import { currentCode } from '../../../git'
import { closedRun, isStageDone } from '../../../pipeline'
import { patchRun, path } from '../../../session'
import type { Run } from '../../../session/records'
import { rerunCheck } from '../../build'
import { isBusy, newestRun, targetOf } from '../../common/record'
import { isOpen, putRun } from '../../common/runs'
import { isIdle, no, refusedElsewhere, refusedNow } from '../../common/work'
import type { CheckState } from '../definition'
import { checkedCode, isOpenButForCode, noteCode, refusalOf, stagePhase } from '../gate'
import type { Stage07Memory } from '../memory'
import { runOverride, testingPolicy } from '../policy/policy'
import type { Stage07Job, Stage07View } from '../records'
import { workedSince } from '../rounds'
import { CANCELED, isUnfinished, markCanceled, rowOf } from '../rows'
import { drive } from '../run/drive'
import { queueCheck, waitsForCheck } from '../run/queue'
import { log, store } from '../store'
import { suiteFor } from '../suite'

export type Answer = Promise<Result<Stage07View>>

const BUSY = 'The checks are already running.'

/** Why an operation can't change the stage. Null: it can, even while the checks run on this computer. */
export function refuse(record: Stage07Memory): Result<never> | null {
  const refusal = refusalOf(record)
  if (refusal) return no(refusal)
  return record.isLocked ? fail('busy', 'The stage is being approved.') : refusedElsewhere(record)
}

/** Why no new work can begin. Null: it can. */
const refuseNow = (record: Stage07Memory): Result<never> | null => refusedNow(record, BUSY) ?? refuse(record)

/** An approved stage isn't tested again, unless the code has changed since. */
const refuseStart = (record: Stage07Memory): Result<never> | null =>
  isStageDone(record.stage) && record.stage.stale ? refusedNow(record, BUSY) : refuseNow(record)

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    record => {
      if (!isBusy(record)) {
        // The settings may have changed since the last look, and so may the code.
        record.policy = testingPolicy(projectId, record.override)
        beginQueued(record)
        void lookAtCode(record)
      }
      return store.reply(record)
    },
    { reload },
  )

/** Records whose code is being read at the moment. */
const beingRead = new WeakSet<Stage07Memory>()

/**
 * Looks whether the code has changed since the checks ran. That only matters when nothing else keeps the results from being approved.
 * Nobody has to wait for it, since an approval looks once more.
 */
export async function lookAtCode(record: Stage07Memory): Promise<void> {
  if (!record.checkout || isBusy(record) || beingRead.has(record)) return
  if (!isOpenButForCode(record) || stagePhase(record) === 'approved') return
  beingRead.add(record)
  let current = await currentCode(targetOf(record)).catch(() => null)
  if (current && current.code !== checkedCode(record)) {
    // A colleague's computer may have checked newer code, which hasn't been fetched yet.
    const local = current
    current = await currentCode(targetOf(record), { shouldFetch: true }).catch(() => local)
  }
  beingRead.delete(record)
  if (!isBusy(record) && current?.code && noteCode(record, current)) store.emit(record)
}

/** Ids of the queued runs that this computer has begun by itself. Each is tried once. */
const begunRuns = new Set<string>()

/**
 * A queued run is left when somebody has approved the stage before, perhaps on another computer. The first computer that looks at this
 * stage begins it.
 */
function beginQueued(record: Stage07Memory): void {
  const run = newestRun(record)
  const isWaiting = run?.status === 'queued' && !record.checks.length && stagePhase(record) === 'not_started'
  if (!isWaiting || begunRuns.has(run.id)) return
  begunRuns.add(run.id)
  startPass(record, { kind: 'new-run' }, { isAsked: false })
}

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

interface PassOptions {
  /** Whether somebody has asked for it. Otherwise it fails in silence. */
  isAsked?: boolean
  /** Settings for the new run alone. */
  override?: TestingOverrides | null
}

/** Begins a pass over the checks: a new run of all, or the rest of one that was interrupted. */
function startPass(
  record: Stage07Memory,
  job: Stage07Job,
  { isAsked = true, override = null }: PassOptions = {},
): Result<Stage07View> {
  record.defs = suiteFor(record.stage)
  record.nextOverride = override
  record.queue = [job]
  return drive(record, isAsked)
}

/** Begins a new run. The options may have settings for this run alone. */
export async function start(projectId: string, options?: StartOptions): Answer {
  const override = runOverride(options)
  if (!override.ok) return override
  return store.use(
    projectId,
    record => refuseStart(record) ?? startPass(record, { kind: 'new-run' }, { override: override.data }),
  )
}

/** Begins the checks for other parts of the application, such as the approval of the stage before. */
export const begin = (projectId: string): Answer =>
  store.use(
    projectId,
    record => {
      // Other computers begin a queued run by themselves, too. When one of them was quicker, that is no failure to be shown.
      const isAsked = newestRun(record)?.status !== 'queued'
      const kind = stagePhase(record) === 'interrupted' ? 'resume' : 'new-run'
      return refuseNow(record) ?? startPass(record, { kind }, { isAsked })
    },
    { reload: true },
  )

/** Goes on with a run that was interrupted. */
export const resume = (projectId: string): Answer =>
  store.use(projectId, record => refuseNow(record) ?? startPass(record, { kind: 'resume' }))

/** Runs a single check again. */
export const rerun = (projectId: string, key: string): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const row = rowOf(record, key)
    const run = newestRun(record)
    if (!row || !run || run.status === 'canceled') {
      return fail('not_found', 'That check isn’t in the current run.')
    }
    if (row.status === 'running') return fail('busy', `${row.def.name} is running.`)
    if (waitsForCheck(record, row.def.key)) return store.reply(record)
    return runAgain(record, [row])
  })

/** Runs these checks once more, in the same run if that is still open. */
export async function runAgain(record: Stage07Memory, rows: readonly CheckState[]): Answer {
  if (isClosedRun(newestRun(record)) && !record.working) return startPass(record, { kind: 'new-run' })
  for (const row of rows) {
    const queued = row.id ? await rerunCheck(row.id) : null
    const isRefused = queued?.ok === false
    if (isRefused && !record.working) return queued
    // If the service didn't take the request, the row keeps the last result until the check begins.
    if (!isRefused) {
      row.status = queued?.data.status ?? 'queued'
      row.canceled = false
    }
    queueCheck(record, row.def.key)
  }
  return drive(record)
}

// ── Stopping ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** How long stopping waits for the running programs to end. */
const LONGEST_STOP_MS = 10_000

export const cancel = (projectId: string): Answer =>
  store.use(projectId, async record => {
    const refused = refusedElsewhere(record)
    if (refused) return refused
    const run = newestRun(record)
    if (!run || record.isLocked || (!isOpen(run) && !record.working)) return no('Nothing is running.')
    record.queue = []
    store.cancel(projectId)
    await isIdle(record, LONGEST_STOP_MS)
    await cancelNewest(record, newestRun(record) ?? run)
    store.emit(record)
    return store.reply(record)
  })

async function cancelNewest(record: Stage07Memory, run: Run): Promise<void> {
  for (const row of record.checks.filter(isUnfinished)) {
    markCanceled(row)
    if (row.id) store.post(record, { method: 'PATCH', path: path`/checks/${row.id}`, body: CANCELED })
  }
  if (!isOpen(run)) return

  const finished = record.checks.filter(({ canceled }) => !canceled).length
  const reason = `Canceled on ${OS.thisDevice} from the Testing screen: ${finished} of ${plural(record.checks.length, 'check')} had finished.`
  const canceled = await patchRun(
    run.id,
    closedRun(run, newFailure('canceled', reason), workedSince(record) ?? undefined),
  )
  if (canceled.ok) putRun(record, canceled.data)
  else record.error = about(canceled.error, `Couldn’t cancel run #${run.number}: ${canceled.error.message}`)
  log(record, run, { type: 'canceled' })
}
