// How the stages claim, start and close the runs that they work in, and small questions about runs and stages.

import type { FailureKind } from '../../common/runs'
import { isClosedRun } from '../../common/runs'
import { device } from '../core/device'
import { type Failure, newFailure, ok, type Result, wayOf } from '../core/result'
import { claimDrive, driveMark, getRun, inDrive, patchRun } from '../session'
import type { Artifact, ArtifactVersionRef, Run, Stage } from '../session/records'

interface RunClaim {
  /** The run that is claimed, and running now. */
  run: Run
  /** The run is new. */
  started: boolean
  /** The run that was proposed, when it turned out to be closed and a new one has taken its place. */
  closed: Run | null
}

const FAILURE_KINDS = ['canceled', 'missing', 'timeout', 'crash', 'exit', 'quota', 'error'] as const

/** The kind of failure that a code stands for: it names a kind, or else the failure is an "error" like any other. */
export const failureKindOf = (code: string | null | undefined): FailureKind =>
  FAILURE_KINDS.find(kind => kind === code) ?? 'error'

const LONGEST_MESSAGE = 500

/**
 * Sets the proposed run running, and claims it for this computer: `run.drive` has the number of the claim. Where there is
 * none, or it was closed, a new one is started. A run that another computer works on stays theirs (`conflict`), unless
 * `takeOver` is set.
 */
export async function driveRun(
  proposed: Run | null | undefined,
  start: (device: string) => Promise<Result<Run>>,
  { takeOver = false } = {},
): Promise<Result<RunClaim>> {
  const startHere = () => start(device())
  if (!proposed || isClosedRun(proposed)) return claimNew(startHere, proposed ?? null)
  const claimed = await claimDrive(proposed.id, { device: device(), takeOver })
  if (claimed.ok) return setRunning(claimed.data, { started: false, closed: null })
  if (claimed.error.code !== 'conflict') return claimed
  const current = await getRun(proposed.id)
  return current.ok && isClosedRun(current.data) ? claimNew(startHere, current.data) : claimed
}

async function claimNew(start: () => Promise<Result<Run>>, closed: Run | null): Promise<Result<RunClaim>> {
  const run = await start()
  return run.ok ? setRunning(run.data, { started: true, closed }) : run
}

async function setRunning(run: Run, claim: Omit<RunClaim, 'run'>): Promise<Result<RunClaim>> {
  if (run.status === 'running') return ok({ run, ...claim })
  const running = await inDrive(driveMark(run), () => patchRun(run.id, { status: 'running' }))
  return running.ok ? ok({ run: running.data, ...claim }) : running
}

/** Why a run has ended early. Null: it hasn't. */
export const failureOfRun = ({ error }: Pick<Run, 'error'>): Failure | null =>
  error && newFailure(error.code ?? 'error', error.message, error.way)

/** The fields that change when a run ends with a failure or a stop. */
export function closedRun(run: Pick<Run, 'startedAt'>, failure: Failure, startedAt = run.startedAt) {
  const { code, message } = failure
  const finishedAt = new Date()
  const durationMs = Math.max(0, finishedAt.getTime() - Date.parse(startedAt ?? ''))
  return {
    status: code === 'canceled' ? ('canceled' as const) : ('failed' as const),
    finishedAt: finishedAt.toISOString(),
    ...(Number.isFinite(durationMs) && { durationMs }),
    error: { message: message.slice(0, LONGEST_MESSAGE), code, way: wayOf(failure) },
  }
}

/**
 * A queued run that can be claimed, so that no new one has to be started. Null: there is none. `latest` is the newest
 * run as the service has it now, and `known` the newest one that the stage knew. When the stage has a plan, that known
 * run has been begun with it already, and only one that is new to the stage counts.
 */
export const queuedToClaim = (
  latest: Run | null | undefined,
  known: Run | null | undefined,
  hasPlan: boolean,
): Run | null => (latest?.status === 'queued' && (!hasPlan || latest.id !== known?.id) ? latest : null)

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

export const isStageDone = (stage: Pick<Stage, 'status'> | null | undefined): boolean =>
  stage?.status === 'done'

/** The first stage before this one that isn't approved yet. */
export const firstPendingBefore = <S extends Pick<Stage, 'number' | 'status'>>(
  stages: readonly S[],
  stageNumber: number,
): S | null =>
  stages
    .filter(stage => stage.number < stageNumber && !isStageDone(stage))
    .sort((one, other) => one.number - other.number)[0] ?? null

/** The stage's artifacts with their versions, as approvals and runs name them. Each artifact is named once. */
export function ownVersions(
  stageNumber: number,
  artifacts: readonly (Artifact | null | undefined)[],
): ArtifactVersionRef[] {
  const versions = new Map<string, number>()
  for (const artifact of artifacts) {
    if (artifact?.stageNumber !== stageNumber || versions.has(artifact.id)) continue
    versions.set(artifact.id, artifact.currentVersion)
  }
  return [...versions].map(([artifactId, version]) => ({ artifactId, version }))
}
