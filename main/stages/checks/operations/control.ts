// What the user has the checks do: begin, go on, run again, stop.

import { isClosedRun } from '../../../../common/runs'
import type { StartOptions } from '../../../core/bridge/testing'
import type { TestingOverrides } from '../../../core/bridge/testing-policy'
import { OS } from '../../../core/platform'
import { about, fail, newFailure, type Result } from '../../../core/result'
import { codeNow } from '../../../git'
import { closedRun, isStageDone } from '../../../pipeline'
import { patchRun, path } from '../../../session'
import type { Run } from '../../../session/records'
import { rerunCheck } from '../../build'
import { isBusy, newestRun, targetOf } from '../../common/record'
import { isOpen, put } from '../../common/runs'
import { plural } from '../../common/text'
import { isIdle, no, refusedElsewhere, refusedNow } from '../../common/work'
import { checkedCode, hangsOnCode, refusalOf, seeCode, stagePhase } from '../gate'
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
export function refuse(r: Stage07Memory): Result<never> | null {
  const refusal = refusalOf(r)
  if (refusal) return no(refusal)
  return r.held ? fail('busy', 'The stage is being approved.') : refusedElsewhere(r)
}

/** First in whatever begins new work. */
const refuseNow = (r: Stage07Memory): Result<never> | null => refusedNow(r, BUSY) ?? refuse(r)

/** An approval stands, unless the code has changed since. */
const refuseStart = (r: Stage07Memory): Result<never> | null =>
  isStageDone(r.stage) && r.stage.stale ? refusedNow(r, BUSY) : refuseNow(r)

// ── Looking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const state = (projectId: string, reload = false): Answer =>
  store.use(
    projectId,
    r => {
      if (!isBusy(r)) {
        // The settings may be other ones by now, and so may the code.
        r.policy = testingPolicy(projectId, r.override)
        beginQueued(r)
        void lookAtCode(r)
      }
      return store.reply(r)
    },
    reload,
  )

const looking = new WeakSet<Stage07Memory>()

/** Whenever the gate may have opened. Nobody waits for it: an approval looks again. */
export async function lookAtCode(r: Stage07Memory): Promise<void> {
  if (!r.checkout || isBusy(r) || !hangsOnCode(r) || stagePhase(r) === 'approved' || looking.has(r)) return
  looking.add(r)
  const here = await codeNow(targetOf(r)).catch(() => null)
  // What a colleague has had checked may not have come here yet.
  const isKnown = !here || here.code === checkedCode(r)
  const now = isKnown ? here : await codeNow(targetOf(r), { fetches: true }).catch(() => here)
  looking.delete(r)
  if (!isBusy(r) && now?.code && seeCode(r, now)) store.emit(r)
}

/** The runs that were begun here without anybody asking. */
const begun = new Set<string>()

/** Somebody has approved the stage before, perhaps elsewhere: whoever looks first has the checks run. */
function beginQueued(r: Stage07Memory): void {
  const run = newestRun(r)
  const waits = run?.status === 'queued' && !r.checks.length && stagePhase(r) === 'not_started'
  if (!waits || begun.has(run.id)) return
  begun.add(run.id)
  passOver(r, { kind: 'new-run' }, { isAsked: false })
}

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

interface PassOptions {
  isAsked?: boolean
  override?: TestingOverrides | null
}

function passOver(
  r: Stage07Memory,
  job: Stage07Job,
  { isAsked = true, override = null }: PassOptions = {},
): Result<Stage07View> {
  r.defs = suiteFor(r.stage)
  r.nextOverride = override
  r.queue = [job]
  return drive(r, isAsked)
}

/** With settings for this run alone. */
export async function start(projectId: string, options?: StartOptions): Answer {
  const override = runOverride(options)
  if (!override.ok) return override
  return store.use(
    projectId,
    r => refuseStart(r) ?? passOver(r, { kind: 'new-run' }, { override: override.data }),
  )
}

/** For whoever isn't looking at the stage. What nobody has asked for fails in silence. */
export const begin = (projectId: string): Answer =>
  store.use(
    projectId,
    r => {
      const isAsked = newestRun(r)?.status !== 'queued'
      const kind = stagePhase(r) === 'interrupted' ? 'resume' : 'new-run'
      return refuseNow(r) ?? passOver(r, { kind }, { isAsked })
    },
    true,
  )

export const resume = (projectId: string): Answer =>
  store.use(projectId, r => refuseNow(r) ?? passOver(r, { kind: 'resume' }))

export const rerun = (projectId: string, key: string): Answer =>
  store.use(projectId, async r => {
    const refused = refuse(r)
    if (refused) return refused
    const row = rowOf(r, key)
    const run = newestRun(r)
    if (!row || !run || run.status === 'canceled') {
      return fail('not_found', 'That check isn’t in the current run.')
    }
    if (row.status === 'running') return fail('busy', `${row.def.name} is running.`)
    if (waitsForCheck(r, row.def.key)) return store.reply(r)
    if (isClosedRun(run) && !r.working) return passOver(r, { kind: 'new-run' })
    const queued = row.id ? await rerunCheck(row.id) : null
    if (queued?.ok === false && !r.working) return queued
    // The check's last result stays what it is if the service doesn't hear of this.
    if (queued?.ok !== false) {
      row.status = queued?.data.status ?? 'queued'
      row.canceled = false
    }
    queueCheck(r, row.def.key)
    return drive(r)
  })

// ── Stopping ─────────────────────────────────────────────────────────────────────────────────────────────────────

const LONGEST_STOP_MS = 10_000

export const cancel = (projectId: string): Answer =>
  store.use(projectId, async r => {
    const refused = refusedElsewhere(r)
    if (refused) return refused
    const run = newestRun(r)
    if (!run || r.held || (!isOpen(run) && !r.working)) return no('Nothing is running.')
    r.queue = []
    store.cancel(projectId)
    await isIdle(r, LONGEST_STOP_MS)
    await cancelNewest(r, newestRun(r) ?? run)
    store.emit(r)
    return store.reply(r)
  })

async function cancelNewest(r: Stage07Memory, run: Run): Promise<void> {
  for (const row of r.checks.filter(isUnfinished)) {
    Object.assign(row, { ...CANCELED, progress: null })
    if (row.id) {
      store.post(r, {
        method: 'PATCH',
        path: path`/checks/${row.id}`,
        body: CANCELED,
      })
    }
  }
  if (!isOpen(run)) return
  const finished = r.checks.filter(({ canceled }) => !canceled).length
  const reason = `Canceled on ${OS.thisDevice} from the Testing screen: ${finished} of ${plural(r.checks.length, 'check')} had finished.`
  const canceled = await patchRun(
    run.id,
    closedRun(run, newFailure('canceled', reason), workedSince(r) ?? undefined),
  )
  if (canceled.ok) put(r, canceled.data)
  else r.error = about(canceled.error, `Couldn’t cancel run #${run.number}: ${canceled.error.message}`)
  log(r, run, { type: 'canceled' })
}
