// Finds out whether a deployment is still this computer's to go on with, and ends one that can't be finished.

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

/**
 * Somebody else has deployed since, or goes on with this deployment on another computer. Host and address are theirs
 * now, and nothing may be changed there any more.
 */
class Overtaken extends Error {
  /** There is a newer deployment, so nobody goes on with this one. */
  readonly isReplaced: boolean

  constructor({ isReplaced }: { isReplaced: boolean }) {
    super(
      isReplaced
        ? 'Somebody else has deployed since: the newest deployment wins.'
        : 'The deployment goes on on another computer.',
    )
    this.isReplaced = isReplaced
  }
}

/**
 * Whether nobody has begun with the deployment yet, so that it can still be made with the newest code. That isn't so
 * for a rollback and a preview: somebody has asked for the very code that they bring.
 */
export const isNotBegun = ({ result, steps, rollbackTargetDeploymentId, source }: Deployment): boolean =>
  result === 'in_progress' &&
  !rollbackTargetDeploymentId &&
  !source &&
  steps.every(({ status }) => status === 'pending')

/** So many of the newest deployments are asked for. */
const NEWEST = 5
/** Codes that say that the project was deleted, or that the user may not see it any more. */
const GONE = ['not_found', 'forbidden']
const FIRST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 15_000

/**
 * Throws when the deployment isn't this computer's any more. To be called before each step. It waits for the service as
 * long as that is away: nothing may be changed on a host while nobody knows whose the deployment is.
 */
export async function mustBeOurs(journey: Journey): Promise<void> {
  const { record, run, context } = journey
  run.signal.throwIfAborted()
  const request = retry(() => listDeployments(record.project.id, context.environment, NEWEST), {
    signal: run.signal,
    afterAnswer(answer, attempt) {
      if (answer.ok || GONE.includes(answer.error.code)) return null
      run.say('Waiting for the pipeline service…')
      return Math.min(FIRST_WAIT_MS * 2 ** (attempt - 1), LONGEST_WAIT_MS)
    },
  })
  // The service may hang. Whoever cancels or quits doesn't wait for it: the address has to be put back.
  const listed = await unlessAborted(run.signal, request)
  run.signal.throwIfAborted()
  if (!listed.ok) throw new Failed(listed.error)
  await unlessAborted(run.signal, run.check())
  const overtaken = overtakenBy(journey, listed.data)
  if (overtaken) throw overtaken
}

/**
 * For so long after the service has last confirmed it, the run is surely this computer's. That is the time of two signs
 * of life, and a little more.
 */
const RECENT_MS = 40_000
/** The waits between attempts after which the network of a computer that has just woken up is back. */
const WAKING_MS = [1000, 2000, 4000]
/** A service that takes longer to answer counts as away. Visitors may see nothing until it is known what may be put back. */
export const ANSWER_MS = 8000

/** Waits for an answer of the service, but not for longer than `ANSWER_MS`. */
const inAnswerTime = async <T>(question: Promise<Result<T>>): Promise<Result<T>> =>
  (await inTime(ANSWER_MS, question)) ?? fail('network_error', 'The pipeline service doesn’t answer.')

/**
 * Whether somebody else has gone on, so that nothing may be put back here. A service that is away is no reason to leave
 * the address broken: then the answer is no. But when the service has refused this user after a long sleep, as one who
 * was signed out meanwhile, others may have gone on.
 */
export async function isOvertaken(journey: Journey): Promise<boolean> {
  const { record, run, context } = journey
  const heardAt = run.heardAt?.()
  // Asked anew each time, since this computer may also sleep while it waits for the answer.
  const mayBeOthers = () => heardAt !== undefined && Date.now() - heardAt > RECENT_MS
  const listed = await retry(
    () => inAnswerTime(listDeployments(record.project.id, context.environment, NEWEST)),
    {
      afterAnswer: (answer, attempt) =>
        mayBeOthers() && !answer.ok && mayPass(answer.error) ? WAKING_MS[attempt - 1] : null,
    },
  )
  if (listed.ok) return overtakenBy(journey, listed.data) !== null || (await run.isTaken?.()) === true
  return mayBeOthers() && !mayPass(listed.error)
}

/**
 * Whether the deployment's run is still the newest one and in that state, and nobody else has gone on. This computer may
 * have lost its claim on the run, so it asks without one: `inDrive(null, …)`.
 */
const isStillNewest = (journey: Journey, hasState: (run: Run) => boolean): Promise<boolean> =>
  inDrive(null, async () => {
    const { record, run } = journey
    const runs = await inAnswerTime(runsOf(record.project, record.stage))
    const newest = runs.ok ? runs.data.at(-1) : null
    return newest?.id === run.run.id && hasState(newest) && !(await isOvertaken(journey))
  })

/**
 * Whether the run was canceled on another computer, and nobody goes on with it there. Then the address has to be put
 * back from here.
 */
const isCanceledOnly = (journey: Journey): Promise<boolean> =>
  isStillNewest(journey, ({ status }) => status === 'canceled')

/**
 * Puts back what was changed on the host, after this computer's user has lost the right to deploy. It tries again until
 * `putBack` answers that all is done, or somebody else has gone on with the deployment: perhaps no other computer can
 * reach the host.
 */
export async function whileLeftAlone(journey: Journey, putBack: () => Promise<boolean>): Promise<void> {
  let waitMs = FIRST_WAIT_MS
  while (await isLeftAlone(journey)) {
    if (await putBack()) return
    const { working } = journey.record
    // The host may be away for days, so whoever quits doesn't wait for the next attempt.
    if (working) journey.record.working = { ...working, windDownMs: 0 }
    await wait(waitMs)
    journey.record.working = working
    waitMs = Math.min(waitMs * 2, LONGEST_WAIT_MS)
  }
}

/** Whether the user may not deploy any more, and nobody else has gone on with the deployment. */
async function isLeftAlone(journey: Journey): Promise<boolean> {
  const me = await retry(() => inAnswerTime(readMe()), {
    afterAnswer: (answer, attempt) => (!answer.ok && mayPass(answer.error) ? WAKING_MS[attempt - 1] : null),
  })
  if (!me.ok || me.data.permissions.canDeploy) return false
  // A borrowed run is another stage's, or tells of an earlier deployment: it needn't be the stage's newest one.
  return journey.run.isBorrowed
    ? !(await isOvertaken(journey))
    : isStillNewest(journey, ({ drive }) => !drive)
}

/** Null: the deployment is still this computer's. */
function overtakenBy(
  { record, run, context }: Pick<Journey, 'record' | 'run' | 'context'>,
  deployments: readonly Deployment[],
): Overtaken | null {
  // The service makes deployments by itself. As long as nobody has begun with one, it doesn't count.
  const newest = deployments.find(each => each.imageTag !== null || !isNotBegun(each))
  if (!newest) return null
  if (newest.id !== context.deployment.id) return new Overtaken({ isReplaced: true })
  const knownRunIds = record.deployments.find(({ id }) => id === newest.id)?.runIds ?? []
  const hasForeignRun = newest.runIds.some(id => id !== run.run.id && !knownRunIds.includes(id))
  return hasForeignRun ? new Overtaken({ isReplaced: false }) : null
}

// ── A deployment that can't be finished ──────────────────────────────────────────────────────────────────────────

/** What a stage does with a deployment that has ended early. */
export interface EarlyEnds<J> {
  /** The application quits. Whatever has to be put back must be put back now. */
  quit(journey: J): Promise<unknown>
  /** The user may not deploy any more, and nobody goes on with the deployment. Answers whether all is put back. */
  leftAlone(journey: J): Promise<boolean>
  /** A newer deployment has taken its place. */
  replaced(journey: J, why: string): void
  /** The deployment has failed, or was canceled when there is no problem. */
  failed(journey: J, problem?: Problem): Promise<void>
}

/**
 * Ends a deployment after an error. `journey` is null when the error came before there was a plan. The error is thrown
 * again, unless the deployment itself shows what went wrong.
 */
export async function endEarly<K extends StageKind, J extends Journey>(
  store: StageStore<K, J['record']>,
  { record, run, journey, error }: Pick<J, 'record' | 'run'> & { journey: J | null; error: unknown },
  { quit, leftAlone, replaced, failed }: EarlyEnds<J>,
): Promise<void> {
  const { signal } = run

  // Somebody else goes on with it.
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
    await whileLeftAlone(journey, () => leftAlone(journey))
    throw error
  }

  // Nothing was changed on a host yet, or nothing may be changed there any more.
  if (!journey || error instanceof Overtaken) {
    if (journey && error instanceof Overtaken && error.isReplaced) replaced(journey, error.message)
    const code = signal.aborted ? 'canceled' : 'deploy_blocked'
    if (!run.isBorrowed) await closeFailedRun(store, record, run.run, { ...failureOf(error), code })
    throw error
  }

  if (signal.aborted) {
    // When the run was canceled elsewhere before, as on the project's overview, the service refuses whatever is still
    // sent in its name.
    return (await isCanceledOnly(journey)) ? inDrive(null, () => failed(journey)) : failed(journey)
  }

  const runningStep = stepsOf(journey).find(({ status }) => status === 'running')
  await failed(journey, problemOf(error, runningStep?.key ?? null))
}
