// What the user has the checks do: begin, go on, run again, stop.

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
import { checkedCode, isOpenButForCode, noteCode, refusalOf, stagePhase } from '../gate'
import type { Stage07Memory } from '../memory'
import { runOverride, testingPolicy } from '../policy/policy'
import type { Stage07Job, Stage07View } from '../records'
import { workedSince } from '../rounds'
import { CANCELED, isUnfinished, rowOf } from '../rows'
import { drive } from '../run/drive'
import { queueCheck, waitsForCheck } from '../run/queue'
import { log, store } from '../store'
import { suiteFor } from '../suite'

export type Answer = Promise<Result<Stage07View>>

const BUSY = 'The checks are already running.'

/** First in whatever changes something while the checks may be running here. */
export function refuse(record: Stage07Memory): Result<never> | null {
  const refusal = refusalOf(record)
  if (refusal) return no(refusal)
  return record.isLocked ? fail('busy', 'The stage is being approved.') : refusedElsewhere(record)
}

/** First in whatever begins new work. */
const refuseNow = (record: Stage07Memory): Result<never> | null => refusedNow(record, BUSY) ?? refuse(record)

/** An approval stands, unless the code has changed since. */
const refuseStart = (record: Stage07Memory): Result<never> | null =>
  isStageDone(record.stage) && record.stage.stale ? refusedNow(record, BUSY) : refuseNow(record)

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    record => {
      if (!isBusy(record)) {
        // The settings may be other ones by now, and so may the code.
        record.policy = testingPolicy(projectId, record.override)
        beginQueued(record)
        void lookAtCode(record)
      }
      return store.reply(record)
    },
    { reload },
  )

const looking = new WeakSet<Stage07Memory>()

/** Whenever the gate may have opened. Nobody waits for it: an approval looks again. */
export async function lookAtCode(record: Stage07Memory): Promise<void> {
  if (
    !record.checkout ||
    isBusy(record) ||
    !isOpenButForCode(record) ||
    stagePhase(record) === 'approved' ||
    looking.has(record)
  ) {
    return
  }
  looking.add(record)
  const here = await currentCode(targetOf(record)).catch(() => null)
  // What a colleague has had checked may not have come here yet.
  const isKnown = !here || here.code === checkedCode(record)
  const now = isKnown ? here : await currentCode(targetOf(record), { shouldFetch: true }).catch(() => here)
  looking.delete(record)
  if (!isBusy(record) && now?.code && noteCode(record, now)) store.emit(record)
}

/** The runs that were begun here without anybody asking. */
const begun = new Set<string>()

/** Somebody has approved the stage before, perhaps elsewhere: whoever looks first has the checks run. */
function beginQueued(record: Stage07Memory): void {
  const run = newestRun(record)
  const waits = run?.status === 'queued' && !record.checks.length && stagePhase(record) === 'not_started'
  if (!waits || begun.has(run.id)) return
  begun.add(run.id)
  startPass(record, { kind: 'new-run' }, { isAsked: false })
}

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

interface PassOptions {
  isAsked?: boolean
  override?: TestingOverrides | null
}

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

/** With settings for this run alone. */
export async function start(projectId: string, options?: StartOptions): Answer {
  const override = runOverride(options)
  if (!override.ok) return override
  return store.use(
    projectId,
    record => refuseStart(record) ?? startPass(record, { kind: 'new-run' }, { override: override.data }),
  )
}

/** For whoever isn't looking at the stage. What nobody has asked for fails in silence. */
export const begin = (projectId: string): Answer =>
  store.use(
    projectId,
    record => {
      const isAsked = newestRun(record)?.status !== 'queued'
      const kind = stagePhase(record) === 'interrupted' ? 'resume' : 'new-run'
      return refuseNow(record) ?? startPass(record, { kind }, { isAsked })
    },
    { reload: true },
  )

export const resume = (projectId: string): Answer =>
  store.use(projectId, record => refuseNow(record) ?? startPass(record, { kind: 'resume' }))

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
    if (isClosedRun(run) && !record.working) return startPass(record, { kind: 'new-run' })
    const queued = row.id ? await rerunCheck(row.id) : null
    if (queued?.ok === false && !record.working) return queued
    // The check's last result stays what it is if the service doesn't hear of this.
    if (queued?.ok !== false) {
      row.status = queued?.data.status ?? 'queued'
      row.canceled = false
    }
    queueCheck(record, row.def.key)
    return drive(record)
  })

// ── Stopping ─────────────────────────────────────────────────────────────────────────────────────────────────────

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
    Object.assign(row, { ...CANCELED, progress: null })
    if (row.id) {
      store.post(record, {
        method: 'PATCH',
        path: path`/checks/${row.id}`,
        body: CANCELED,
      })
    }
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
