// How the runs end in which a stage works: with a review, by an automatic gate, or with a failure.

import { isClosedRun } from '../../../common/runs'
import { haltOf } from '../../../common/whose-turn'
import { type Failure, newFailure, ok } from '../../core/result'
import { within } from '../../core/time-limit'
import { closedRun, failureOfRun, isStageDone } from '../../pipeline'
import { patchRun, path } from '../../session'
import type { ArtifactVersionRef, FeatureChoice, Run, StageKind } from '../../session/records'
import { startNextStage, startReturnedStages } from '../starters'
import { merge, nameApproved } from './approval'
import { newestRun, type StageRecord } from './record'
import type { StageStore } from './store-types'
import { ownWorkIn } from './text'
import { SOON_MS } from './work'

export const isOpen = ({ status }: Run): boolean => status === 'queued' || status === 'running'

/** The error code of runs whose work was cut off. The work guard writes it, too. */
export const INTERRUPTED = 'interrupted'
const interruption = (why: string) => newFailure(INTERRUPTED, `Interrupted: ${why}`)

export const CUT_OFF = interruption('Plovin closed unexpectedly while this stage was running.')
const WAS_QUIT = interruption('Plovin was quit while this stage was running.')
const ABANDONED = interruption('nobody is working on this run any more.')
export const SOMEBODY_STOPPED = interruption('the run was stopped before it had finished.')

/** Why the work on the newest run was cut off. Null: it wasn't. Only to be asked while nobody works on the stage. */
export function interruptionOf(runs: readonly Run[]): Failure | null {
  const newest = [...runs].sort((one, other) => other.number - one.number)[0]
  if (newest?.status === 'running' && newest.drive === null) return ABANDONED
  if (haltOf(newest) !== 'interrupted') return null
  return newest?.error?.message ? failureOfRun(newest) : WAS_QUIT
}

const CANCELED_TOO_EARLY = newFailure('canceled', 'The run was stopped before it had finished.')

/**
 * For a stage whose result is there: why its run was canceled before the review. The service takes no approval then. Null: it
 * wasn't.
 */
export function stoppedBeforeReview(record: Pick<StageRecord, 'runs' | 'stage'>): Failure | null {
  const run = newestRun(record)
  if (run?.status !== 'canceled' || record.stage.status !== 'not_started') return null
  return (haltOf(run) === 'not_begun' && failureOfRun(run)) || CANCELED_TOO_EARLY
}

/** Takes a run into the record that was started or changed. */
export function putRun(record: StageRecord, run: Run): Run {
  const index = record.runs.findIndex(({ id }) => id === run.id)
  if (index < 0) record.runs = [...record.runs, run]
  // The service's answer to a change may lack the inputs.
  else record.runs = record.runs.with(index, { ...run, inputs: run.inputs ?? record.runs[index]!.inputs })
  return run
}

const STOPPED_HALFWAY = 'The agent was stopped before it had finished.'

export const CANCELED_BY_USER = newFailure('canceled', 'Canceled by the user.')

/** Gives the service a few seconds to get what was written. What hasn't arrived by then is still sent later. */
export const tellSoon = <R extends StageRecord>(
  store: { delivered(record: R, signal: AbortSignal): Promise<void> },
  record: R,
  withinMs = SOON_MS,
): Promise<void> => store.delivered(record, within(withinMs)).catch(() => {})

interface Ending {
  /** "done" where no person has to look at the result. */
  status?: 'needs_review' | 'done'
  /** When the work began that `durationMs` measures. Without it, that is the start of the run. */
  since?: string | null
  costUsd: number
  outputs: ArtifactVersionRef[]
  /** Sentences that say why even an automatic gate must wait for a person. */
  holdReasons?: string[]
  /** The features that count as chosen when an automatic gate opens. */
  featureSelection?: FeatureChoice[]
  /** Called when the gate has opened by itself, and the work has been merged or the merge has failed. */
  merged?(): void
}

/** Hands the run over to people, or on to the next stage when the gate opens by itself. */
export async function completeRun<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  { status = 'needs_review', since, costUsd, outputs, holdReasons, featureSelection, merged }: Ending,
): Promise<void> {
  const wasStopped = record.controller?.signal.aborted === true

  // Whoever reviews the run reads its log, and an automatic gate acts at once: the whole log has to be there first.
  // Work that can't be stopped any more doesn't wait for it: when the service is away, the next request says so.
  if (record.controller && !wasStopped) await store.delivered(record, record.controller.signal)
  else await tellSoon(store, record)

  // Without a review, everything was approved before.
  if (status === 'needs_review') await store.seeOwnCommits(record)

  // For each of these reasons a person has to look, though the gate may open by itself otherwise.
  const reasons = [
    ...(holdReasons ?? []),
    ...(wasStopped ? [STOPPED_HALFWAY] : []),
    // Files that an agent doesn't name are most likely its own. Whoever approves is told of them, and no gate waits for that.
    ...ownWorkIn(record.ownCommits.filter(({ files }) => !files)),
  ]

  // Nobody else names what is approved when the gate opens by itself, which the request below may bring about. The list of
  // own commits is empty: they are a reason to wait.
  const gateMayOpen = status === 'needs_review' && !reasons.length && record.stage.gateMode !== 'approval'
  const named = gateMayOpen ? await nameApproved(store, record, []) : ok(null)
  if (!named.ok) reasons.push(named.error.message)
  const commits = named.ok ? named.data : null

  const finishedAt = new Date()
  const durationMs = finishedAt.getTime() - Date.parse(since ?? run.startedAt ?? '')
  const finishedRun = await patchRun(run.id, {
    status,
    finishedAt: finishedAt.toISOString(),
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
  putRun(record, finishedRun.data)

  const project = await store.refresh(record)
  if (!isStageDone(record.stage)) {
    if (project.ok) startReturnedStages(project.data).catch(() => {})
    return
  }
  void merge(store, record).then(merged)
  startNextStage(record.project, record.stage.number).catch(() => {})
}

/**
 * Ends a run after a failure or a stop. The service hears of it even if it can't be reached now. Work that couldn't
 * even begin (`hasBegun: false`) leaves the stage as if nobody had asked for it, so that it can still be taken out of
 * the pipeline.
 */
export async function closeFailedRun<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  failure: Failure,
  { hasBegun = true } = {},
): Promise<void> {
  const currentRun = record.runs.find(({ id }) => id === run.id) ?? run
  if (isClosedRun(currentRun)) return
  const closed = closedRun(currentRun, failure)
  const change = hasBegun ? closed : { ...closed, status: 'canceled' as const }
  putRun(record, { ...currentRun, ...change })
  store.post(record, { method: 'PATCH', path: path`/runs/${run.id}`, body: change })
  await tellSoon(store, record)
  // After a stop no other stage begins, and the project is read again when the work has ended.
  if (record.controller?.signal.aborted) return
  const project = await store.refresh(record)
  if (project.ok) startReturnedStages(project.data).catch(() => {})
}
