// The runs that a stage's work is done in, from the claim to the review or the failure.

import { claimRun, closeRun, isStageDone } from '../../pipeline'
import { patchRun, startRun } from '../../session'
import type { ArtifactVersionRef, Run } from '../../session/records'
import { startNextStage } from '../starters'
import { merge } from './approval'
import { newestRun, type StageRecord } from './stage-record'
import { runsOf, type StageStore } from './store'

export const isOpen = ({ status }: Run): boolean => status === 'queued' || status === 'running'

/** What the work guard writes into runs that the end of the application has cut off. */
const INTERRUPTED = 'interrupted'
export const CUT_OFF = 'Interrupted: Plovin closed unexpectedly while this stage was running.'
const WAS_QUIT = 'Interrupted: Plovin was quit while this stage was running.'

export const isInterruption = (message: string | null): boolean =>
  message?.startsWith('Interrupted: ') ?? false

/** Why the newest run ended, when it was cut off by the end of the application. */
export function interruptionOf(runs: readonly Run[]): string | null {
  const newest = [...runs].sort((one, other) => other.number - one.number)[0]
  if (newest?.status !== 'failed' || newest.error?.code !== INTERRUPTED) return null
  return newest.error.message || WAS_QUIT
}

/** A run that was started or changed. */
export function put(r: StageRecord, run: Run): Run {
  const known = r.runs.findIndex(({ id }) => id === run.id)
  if (known < 0) r.runs = [...r.runs, run]
  else r.runs = r.runs.with(known, { ...run, inputs: run.inputs ?? r.runs[known]!.inputs })
  return run
}

/** Goes on in the newest run when it is open and fits, else in a new one. */
export async function claim(
  r: StageRecord,
  fits: (newest: Run) => boolean,
  params: Record<string, unknown>,
): Promise<Run> {
  const { project, stage } = r
  const listed = await runsOf(project, stage)
  if (listed.ok) r.runs = listed.data
  const newest = newestRun(r)
  const reused = newest && isOpen(newest) && fits(newest) ? newest : null
  const start = () => startRun(project.id, stage.number, { trigger: 'user', inputs: { params } })
  const claimed = await claimRun(reused, start)
  if (!claimed.ok) {
    const what = reused ? `claim run #${reused.number}` : 'start a run'
    throw new Error(`Couldn’t ${what}: ${claimed.error.message}`)
  }
  if (claimed.data.closed) put(r, claimed.data.closed)
  return put(r, claimed.data.run)
}

/** Hands the run over to people, or on to the next stage when the gate opens by itself. */
export async function review<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  run: Run,
  { costUsd, outputs }: { costUsd: number; outputs: ArtifactVersionRef[] },
): Promise<void> {
  const finished = new Date()
  const durationMs = finished.getTime() - Date.parse(run.startedAt ?? '')
  const amount = Number(costUsd.toFixed(6))
  const reviewed = await patchRun(run.id, {
    status: 'needs_review',
    finishedAt: finished.toISOString(),
    ...(Number.isFinite(durationMs) && { durationMs }),
    cost: { amount, currency: 'USD', inputTokens: null, outputTokens: null },
    outputs,
  })
  if (!reviewed.ok) {
    throw new Error(`Couldn’t mark run #${run.number} for review: ${reviewed.error.message}`)
  }
  put(r, reviewed.data)
  await store.refresh(r)
  if (!isStageDone(r.stage)) return
  void merge(r)
  startNextStage(r.project, r.stage.number).catch(() => {})
}

/** After a failure, a stop, or an interruption that the work guard doesn't know of. */
export async function close(r: StageRecord, run: Run, message: string): Promise<void> {
  const closed = isInterruption(message)
    ? await patchRun(run.id, {
        status: 'failed',
        finishedAt: new Date().toISOString(),
        error: { code: INTERRUPTED, message },
      })
    : await closeRun(run, message)
  if (closed?.ok) put(r, closed.data)
}
