// Whether a deployment is still this computer's to go on with, and how it ends when it doesn't come through.

import { setTimeout as wait } from 'node:timers/promises'
import { mayPass } from '../../../core/may-pass'
import { Failed, fail, failureOf, type Result } from '../../../core/result'
import { retry } from '../../../core/retry'
import { inTime, unlessAborted } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'
import { listDeployments } from '../../../deploy/service'
import { inDrive, readMe } from '../../../session'
import type { Run, StageKind } from '../../../session/records'
import { closeFailedRun } from '../runs'
import { runsOf } from '../store-loading'
import type { StageStore } from '../store-types'
import { isTakenOver, QUITTING } from '../work'
import { type Journey, type Problem, problemOf, stepsOf } from './journey'

/** Host and address belong to somebody who has deployed since, or who goes on with this deployment elsewhere. */
class Overtaken extends Error {
  /** By a newer deployment: nobody goes on with this one. */
  readonly isReplaced: boolean

  constructor(isReplaced: boolean) {
    super(
      isReplaced
        ? 'Somebody else has deployed since: the newest deployment wins.'
        : 'The deployment goes on on another computer.',
    )
    this.isReplaced = isReplaced
  }
}

/**
 * Nobody has begun with it yet, and it may bring the newest code. A way back and a preview bring what somebody has asked for: cut
 * off before their first step, they are to be gone on with all the same.
 */
export const isWaiting = ({ result, steps, rollbackTargetDeploymentId, source }: Deployment): boolean =>
  result === 'in_progress' &&
  !rollbackTargetDeploymentId &&
  !source &&
  steps.every(({ status }) => status === 'pending')

const NEWEST = 5
/** The project was deleted, or isn't the user's to see any more. */
const GONE = ['not_found', 'forbidden']
const FIRST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 15_000

/** Before each step. Nothing is changed on a host while that can't be told: it waits for the service. */
export async function mustBeOurs(journey: Journey): Promise<void> {
  const { record, run, context } = journey
  run.signal.throwIfAborted()
  const asked = retry(() => listDeployments(record.project.id, context.environment, NEWEST), {
    signal: run.signal,
    afterAnswer(answer, attempt) {
      if (answer.ok || GONE.includes(answer.error.code)) return null
      run.say('Waiting for the pipeline service…')
      return Math.min(FIRST_WAIT_MS * 2 ** (attempt - 1), LONGEST_WAIT_MS)
    },
  })
  // A service may hang, and whoever cancels or quits wants the address back.
  const listed = await unlessAborted(run.signal, asked)
  run.signal.throwIfAborted()
  if (!listed.ok) throw new Failed(listed.error)
  // Only a service that answers can tell whose the run is.
  await unlessAborted(run.signal, run.check())
  const overtaken = overtakenBy(journey, listed.data)
  if (overtaken) throw overtaken
}

/** Two signs of life, and some more. */
const RECENT_MS = 40_000
/** The network of a computer that has just woken up comes back in this time. */
const WAKING_MS = [1000, 2000, 4000]
/** Visitors may have nothing until it is answered what may be put back: a service that takes longer counts as away. */
export const ANSWER_MS = 8000

const soon = async <T>(question: Promise<Result<T>>): Promise<Result<T>> =>
  (await inTime(ANSWER_MS, question)) ?? fail('network_error', 'The pipeline service doesn’t answer.')

/**
 * Before something is put back: a service that is away keeps nobody from it. Whoever was taken out of the workspace or signed out while
 * this computer slept can't ask any more: others may long have gone on.
 */
export async function isOvertaken(journey: Journey): Promise<boolean> {
  const { record, run, context } = journey
  const heardAt = run.heardAt?.()
  // This computer may also sleep while it asks.
  const mayBeOthers = () => heardAt !== undefined && Date.now() - heardAt > RECENT_MS
  const listed = await retry(() => soon(listDeployments(record.project.id, context.environment, NEWEST)), {
    afterAnswer: (answer, attempt) =>
      mayBeOthers() && !answer.ok && mayPass(answer.error) ? WAKING_MS[attempt - 1] : null,
  })
  if (listed.ok) return overtakenBy(journey, listed.data) !== null || (await run.isTaken?.()) === true
  return mayBeOthers() && !mayPass(listed.error)
}

const isStillNewest = (journey: Journey, isIt: (run: Run) => boolean): Promise<boolean> =>
  inDrive(null, async () => {
    const { record, run } = journey
    const runs = await soon(runsOf(record.project, record.stage))
    const newest = runs.ok ? runs.data.at(-1) : null
    return newest?.id === run.run.id && isIt(newest) && !(await isOvertaken(journey))
  })

/** A cancel from elsewhere wants the address to be as it was. Somebody who goes on there doesn't. */
const isCanceledOnly = (journey: Journey): Promise<boolean> =>
  isStillNewest(journey, ({ status }) => status === 'canceled')

/**
 * The run's member may only look from now on, and nobody has gone on with it yet. Others may have no way to the host: what was changed from
 * this computer is put back from it, however often that takes. `putBack` answers whether all is done.
 */
export async function whileLeftAlone(journey: Journey, putBack: () => Promise<boolean>): Promise<void> {
  for (
    let waitMs = FIRST_WAIT_MS;
    await isLeftAlone(journey);
    waitMs = Math.min(waitMs * 2, LONGEST_WAIT_MS)
  ) {
    if (await putBack()) return
    const { working } = journey.record
    // A host may be away for days: whoever quits doesn't wait for the next try.
    if (working) journey.record.working = { ...working, windDownMs: 0 }
    await wait(waitMs)
    journey.record.working = working
  }
}

async function isLeftAlone(journey: Journey): Promise<boolean> {
  const me = await retry(() => soon(readMe()), {
    afterAnswer: (answer, attempt) => (!answer.ok && mayPass(answer.error) ? WAKING_MS[attempt - 1] : null),
  })
  if (!me.ok || me.data.permissions.canDeploy) return false
  // Others may have runs of the stage beside one that is borrowed.
  return journey.run.isBorrowed
    ? !(await isOvertaken(journey))
    : isStillNewest(journey, ({ drive }) => !drive)
}

function overtakenBy(
  { record, run, context }: Pick<Journey, 'record' | 'run' | 'context'>,
  deployments: readonly Deployment[],
): Overtaken | null {
  // One that the service has made by itself is nobody's yet.
  const newest = deployments.find(each => each.imageTag !== null || !isWaiting(each))
  if (!newest) return null
  if (newest.id !== context.deployment.id) return new Overtaken(true)
  const known = record.deployments.find(({ id }) => id === newest.id)?.runIds ?? []
  const isOthers = newest.runIds.some(id => id !== run.run.id && !known.includes(id))
  return isOthers ? new Overtaken(false) : null
}

// ── Its early end ────────────────────────────────────────────────────────────────────────────────────────────────

/** What a stage does with a deployment that doesn't come through. */
export interface EarlyEnds<J> {
  /** The application quits: nobody else would put anything back. */
  quit(journey: J): Promise<unknown>
  /** Nobody goes on with it. Answers whether all is put back. */
  left(journey: J): Promise<boolean>
  /** A newer deployment has taken its place. */
  replaced(journey: J, why: string): void
  /** Without a problem, it was canceled. */
  failed(journey: J, problem?: Problem): Promise<void>
}

/** `journey`: null when the error came before there was a plan. Throws it again, unless the deployment itself tells of it. */
export async function endEarly<K extends StageKind, J extends Journey>(
  store: StageStore<K, J['record']>,
  { record, run, journey, error }: Pick<J, 'record' | 'run'> & { journey: J | null; error: unknown },
  { quit, left, replaced, failed }: EarlyEnds<J>,
): Promise<void> {
  const { signal } = run
  if (await run.isTaken?.()) {
    run.lose()
    throw error
  }
  if (signal.reason === QUITTING) {
    if (journey) await quit(journey)
    throw error
  }
  if (isTakenOver(signal)) {
    if (!journey) throw error
    if (!run.isBorrowed && (await isCanceledOnly(journey))) return inDrive(null, () => failed(journey))
    await whileLeftAlone(journey, () => left(journey))
    throw error
  }
  if (!journey || error instanceof Overtaken) {
    if (journey && error instanceof Overtaken && error.isReplaced) replaced(journey, error.message)
    const code = signal.aborted ? 'canceled' : 'deploy_blocked'
    if (!run.isBorrowed) await closeFailedRun(store, record, run.run, { ...failureOf(error), code })
    throw error
  }
  if (signal.aborted) {
    // Somebody may have canceled the run first, on the overview of the project, say. From then on the service takes nothing more that
    // is said in its name.
    return (await isCanceledOnly(journey)) ? inDrive(null, () => failed(journey)) : failed(journey)
  }
  const running = stepsOf(journey).find(({ status }) => status === 'running')
  await failed(journey, problemOf(error, running?.key ?? null))
}
