// The ends of the runs that a stage's work is done in: a review, an automatic gate, a failure.

import { isClosedRun } from '../../../common/runs'
import { haltOf } from '../../../common/whose-turn'
import { type Failure, newFailure } from '../../core/result'
import { within } from '../../core/time-limit'
import { noteApproved } from '../../git'
import { closedRun, failureOfRun, isStageDone } from '../../pipeline'
import { patchRun, path } from '../../session'
import type { ArtifactVersionRef, FeatureChoice, Run, StageKind } from '../../session/records'
import { startNextStage, startReturnedStages } from '../starters'
import { merge } from './approval'
import { newestRun, type StageRecord, targetOf } from './record'
import type { StageStore } from './store-types'
import { ownWorkIn } from './text'
import { SOON_MS } from './work'

export const isOpen = ({ status }: Run): boolean => status === 'queued' || status === 'running'

/** What the work guard writes into runs that the end of the application has cut off. */
export const INTERRUPTED = 'interrupted'
const interruption = (why: string) => newFailure(INTERRUPTED, `Interrupted: ${why}`)

export const CUT_OFF = interruption('Plovin closed unexpectedly while this stage was running.')
const WAS_QUIT = interruption('Plovin was quit while this stage was running.')
const LEFT = interruption('nobody is working on this run any more.')
export const SOMEBODY_STOPPED = interruption('the run was stopped before it had finished.')

/** Why the newest run has ended or stands still, when its work was cut off. Not for a stage that is being worked on. */
export function interruptionOf(runs: readonly Run[]): Failure | null {
  const newest = [...runs].sort((one, other) => other.number - one.number)[0]
  // An older service can't tell.
  if (newest?.status === 'running' && newest.drive === null) return LEFT
  if (haltOf(newest) !== 'interrupted') return null
  return newest?.error?.message ? failureOfRun(newest) : WAS_QUIT
}

const CANCELED_BEFORE = newFailure('canceled', 'The run was stopped before it had finished.')

/** The stage's result is there, but its run was canceled before the review, and the service takes no approval then. */
export function stoppedBeforeReview(record: Pick<StageRecord, 'runs' | 'stage'>): Failure | null {
  const run = newestRun(record)
  if (run?.status !== 'canceled' || record.stage.status !== 'not_started') return null
  return (haltOf(run) === 'not_begun' && failureOfRun(run)) || CANCELED_BEFORE
}

/** A run that was started or changed. */
export function put(record: StageRecord, run: Run): Run {
  const known = record.runs.findIndex(({ id }) => id === run.id)
  if (known < 0) record.runs = [...record.runs, run]
  else record.runs = record.runs.with(known, { ...run, inputs: run.inputs ?? record.runs[known]!.inputs })
  return run
}

const STOPPED_HALFWAY = 'The agent was stopped before it had finished.'

export const CANCELED_BY_USER = newFailure('canceled', 'Canceled by the user.')

/** Gives the service a moment to hear what was said of the record. */
export const tellSoon = <R extends StageRecord>(
  store: { delivered(record: R, signal: AbortSignal): Promise<void> },
  record: R,
  withinMs = SOON_MS,
): Promise<void> => store.delivered(record, within(withinMs)).catch(() => {})

interface Ending {
  /** "done" where no person needs to look at it. */
  status?: 'needs_review' | 'done'
  /** From when on its time counts. Without it, from its beginning. */
  since?: string | null
  costUsd: number
  outputs: ArtifactVersionRef[]
  /** Why even an automatic gate must wait for a person. */
  holdReasons?: string[]
  /** What an automatic gate approves of the features. */
  featureSelection?: FeatureChoice[]
  /** The gate has opened by itself, and the work is on the base branch, or the merge has failed. */
  merged?(): void
}

/** Hands the run over to people, or on to the next stage when the gate opens by itself. */
export async function finish<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  { status = 'needs_review', since, costUsd, outputs, holdReasons, featureSelection, merged }: Ending,
): Promise<void> {
  const stopped = record.controller?.signal.aborted === true
  // Whoever reviews the run reads its log, and an automatic gate acts at once.
  if (record.controller && !stopped) await store.delivered(record, record.controller.signal)
  // Where a person waits, nothing could end it: a service that is away says so right after.
  else await tellSoon(store, record)
  // No gate may open by itself for what was stopped half-way.
  // Where nobody needs to look, everything was approved before.
  if (status === 'needs_review') await store.seeOwnCommits(record)
  const reasons = [
    ...(holdReasons ?? []),
    ...(stopped ? [STOPPED_HALFWAY] : []),
    ...ownWorkIn(record.ownCommits),
  ]
  const mayOpen = status === 'needs_review' && !reasons.length && record.stage.gateMode !== 'approval'
  const note = async (areApproved: boolean) =>
    mayOpen && record.checkout
      ? noteApproved(targetOf(record), [], areApproved).catch(() => undefined)
      : undefined
  const commits = await note(true)
  const finished = new Date()
  const durationMs = finished.getTime() - Date.parse(since ?? run.startedAt ?? '')
  const finishedRun = await patchRun(run.id, {
    status,
    finishedAt: finished.toISOString(),
    ...(Number.isFinite(durationMs) && { durationMs }),
    cost: { amount: Number(costUsd.toFixed(6)), currency: 'USD', inputTokens: null, outputTokens: null },
    outputs,
    ...(reasons.length && { holdReasons: reasons }),
    ...(featureSelection && { featureSelection }),
    ...(commits && { commits }),
  })
  if (!finishedRun.ok) {
    throw new Error(`Couldn’t mark run #${run.number} for review: ${finishedRun.error.message}`)
  }
  put(record, finishedRun.data)
  const read = await store.refresh(record)
  if (!isStageDone(record.stage)) {
    await note(false)
    if (read.ok) startReturnedStages(read.data).catch(() => {})
    return
  }
  void merge(store, record).then(merged)
  startNextStage(record.project, record.stage.number).catch(() => {})
}

/**
 * After a failure or a stop. The service hears of it even if it can't be reached now. What couldn't even begin (`hasBegun`) leaves
 * the stage as if nobody had asked: it can still be taken out of the pipeline.
 */
export async function close<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  failure: Failure,
  { hasBegun = true }: { hasBegun?: boolean } = {},
): Promise<void> {
  const known = record.runs.find(({ id }) => id === run.id) ?? run
  if (isClosedRun(known)) return
  const closed = closedRun(known, failure)
  const change = hasBegun ? closed : { ...closed, status: 'canceled' as const }
  put(record, { ...known, ...change })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.id}`, body: change })
  await tellSoon(store, record)
  // Nothing follows on a stop, and the end of the work reads the project again.
  if (record.controller?.signal.aborted) return
  const read = await store.refresh(record)
  if (read.ok) startReturnedStages(read.data).catch(() => {})
}
