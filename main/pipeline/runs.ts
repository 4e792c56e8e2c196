// How stage drivers take over, start and close the runs that their work is done in, and the questions that all of them
// ask about runs and stages.

import type { FailureKind } from '../../common/runs'
import { isClosedRun } from '../../common/runs'
import { device } from '../core/device'
import { type Failure, ok, type Result, wayOf } from '../core/result'
import { claimDrive, driveMark, getRun, inDrive, isMissingRoute, patchRun } from '../session'
import type { Artifact, ArtifactVersionRef, Run, Stage } from '../session/records'

interface RunClaim {
  /** The run that is claimed, and running now. */
  run: Run
  /** The run was made by this claim. */
  started: boolean
  /** The one that it replaces, found closed. */
  closed: Run | null
}

const FAILURE_KINDS = ['canceled', 'missing', 'timeout', 'crash', 'exit', 'quota', 'error'] as const

export const kindOf = (code: string | null | undefined): FailureKind =>
  FAILURE_KINDS.find(kind => kind === code) ?? 'error'

const LONGEST_MESSAGE = 500

/**
 * Sets the proposed run running, or a new one where there is none or it was closed. A run that is still open and that
 * somebody else has claimed meanwhile stays theirs: the answer is their conflict.
 */
export async function claimRun(
  proposed: Run | null | undefined,
  start: () => Promise<Result<Run>>,
): Promise<Result<RunClaim>> {
  if (!proposed || isClosedRun(proposed)) return claimNew(start, proposed ?? null)
  if (proposed.status === 'running') return ok({ run: proposed, started: false, closed: null })
  const claimed = await patchRun(proposed.id, { status: 'running' })
  if (claimed.ok) return ok({ run: claimed.data, started: false, closed: null })
  if (claimed.error.code !== 'conflict') return claimed
  const now = await getRun(proposed.id)
  return now.ok && isClosedRun(now.data) ? claimNew(start, now.data) : claimed
}

/**
 * As `claimRun`, and this computer works on the run from then on: `run.drive` says by which count. A run that another
 * one works on stays theirs (`conflict`, with its `drive`) unless it is taken over. A service that can't tell who works
 * on what leaves `run.drive` out.
 */
export async function driveRun(
  proposed: Run | null | undefined,
  start: (device: string) => Promise<Result<Run>>,
  { takeOver = false } = {},
): Promise<Result<RunClaim>> {
  const fresh = () => start(device())
  if (!proposed || isClosedRun(proposed)) return claimNew(fresh, proposed ?? null)
  const claimed = await claimDrive(proposed.id, { device: device(), takeOver })
  if (isMissingRoute(claimed)) return claimRun(proposed, fresh)
  if (claimed.ok) return setRunning(claimed.data, { started: false, closed: null })
  if (claimed.error.code !== 'conflict') return claimed
  const now = await getRun(proposed.id)
  return now.ok && isClosedRun(now.data) ? claimNew(fresh, now.data) : claimed
}

async function claimNew(start: () => Promise<Result<Run>>, closed: Run | null): Promise<Result<RunClaim>> {
  const fresh = await start()
  return fresh.ok ? setRunning(fresh.data, { started: true, closed }) : fresh
}

async function setRunning(run: Run, how: Omit<RunClaim, 'run'>): Promise<Result<RunClaim>> {
  if (run.status === 'running') return ok({ run, ...how })
  const running = await inDrive(driveMark(run), () => patchRun(run.id, { status: 'running' }))
  return running.ok ? ok({ run: running.data, ...how }) : running
}

/** What changes of a run that ends with a failure or a stop. */
export function closedRun(run: Pick<Run, 'startedAt'>, failure: Failure, startedAt = run.startedAt) {
  const { code, message } = failure
  const now = new Date()
  const durationMs = Math.max(0, now.getTime() - Date.parse(startedAt ?? ''))
  return {
    status: code === 'canceled' ? ('canceled' as const) : ('failed' as const),
    finishedAt: now.toISOString(),
    ...(Number.isFinite(durationMs) && { durationMs }),
    error: { message: message.slice(0, LONGEST_MESSAGE), code, way: wayOf(failure) },
  }
}

/** The run to claim in place of starting one: `known` is the newest that the driver knew, `latest` the newest now. */
export const queuedToClaim = (
  latest: Run | null | undefined,
  known: Run | null | undefined,
  hasPlan: boolean,
): Run | null => (latest?.status === 'queued' && (!hasPlan || latest.id !== known?.id) ? latest : null)

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

export const isStageDone = (stage: Pick<Stage, 'status'> | null | undefined): boolean =>
  stage?.status === 'done'

export const firstPendingBefore = <S extends Pick<Stage, 'number' | 'status'>>(
  stages: readonly S[],
  stageNumber: number,
): S | null =>
  stages
    .filter(stage => stage.number < stageNumber && !isStageDone(stage))
    .sort((one, other) => one.number - other.number)[0] ?? null

/** What an approval or a run's output names of a stage. */
export function ownVersions(
  stageNumber: number,
  artifacts: readonly (Artifact | null | undefined)[],
): ArtifactVersionRef[] {
  const own = artifacts.filter(artifact => artifact?.stageNumber === stageNumber) as Artifact[]
  const first = new Map<string, number>()
  for (const { id, currentVersion } of own) {
    if (!first.has(id)) first.set(id, currentVersion)
  }
  return [...first].map(([artifactId, version]) => ({ artifactId, version }))
}
