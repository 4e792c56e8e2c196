// The work of a stage on this computer: how it begins, what is shown of it, and how it ends. There is one piece of main
// work at a time, and there may be side work, as a chat.

import type { Work } from '../../core/bridge/stage-view'
import type { StageViews } from '../../core/bridge/stage-views'
import { type Failure, fail, failureOf, messageOf, newFailure, type Result } from '../../core/result'
import { inTime } from '../../core/time-limit'
import { noteWork } from '../../core/work-guard'
import { inDrive } from '../../session'
import type { StageKind } from '../../session/records'
import { settleAnswers } from './paid'
import { elsewhereOf, isBusy, type StageRecord } from './record'
import type { StageStore } from './store-types'

/** `waitsFor`: what the stage needs of a person now. Null: nothing. */
type LastStep = (waitsFor: string | null) => Promise<unknown>

/** What work gets to steer by. */
export interface Job {
  /** Aborted when the work has to stop. */
  signal: AbortSignal
  /** Shows what is being done now: "Cloning acme/shop…" */
  say(activity: string): void
  /** Has something done when the work is over, whichever way it has ended. At the end of the application it isn't done. */
  atEnd(lastStep: LastStep): void
  /**
   * Ends the work because another computer has the run now, or somebody has canceled it. `why`: what the user is to be
   * told.
   */
  lose(why?: Failure): void
}

/** How work has ended that didn't get to its end. */
interface EarlyEnd extends Failure {
  /** The work was stopped: it has no fault of its own, and the message is "Stopped.". */
  stopped: boolean
  /** Another computer has the run now, or somebody has canceled it: there is nothing more to write. */
  lost: boolean
}

interface Task {
  run(job: Job): Promise<void>
  /** `run` has thrown an error. This isn't called when the application quits. */
  failed(end: EarlyEnd): Promise<void>
  /** The record is free again: what follows may begin. Not at the end of the application, nor after a loss. */
  ended?(stopped: boolean): void
}

// Why work is stopped, as the reason of its signal.
/** The application quits, or another user begins: the work writes nothing more. */
export const QUITTING = 'The application quits.'
/** The user has stopped it. */
export const STOPPED = 'Stopped.'
const WAS_STOPPED = newFailure('canceled', STOPPED)
const LOST = 'The run is somebody else’s now.'

/** The application quits, or somebody else has the run. */
export const isLost = (signal: AbortSignal): boolean => signal.aborted && signal.reason !== STOPPED

/** Somebody goes on with the run elsewhere, or has canceled it: what was begun here is of no use any more. */
export const isTakenOver = (signal: AbortSignal): boolean => isLost(signal) && signal.reason !== QUITTING

/** Whether the user has stopped the work. Throws when there is nothing more to write. */
export function isStopped({ signal }: Pick<Job, 'signal'>): boolean {
  if (isLost(signal)) throw signal.reason
  return signal.aborted
}

/** Programs may say something many times a second. The screens are told this often at most. */
const ACTIVITY_MS = 100
/** The longest time that anybody waits for a service that doesn't answer, once the result no longer matters to them. */
export const SOON_MS = 5000

/**
 * Begins work that goes on by itself: the answer already shows the stage at work. With a `sideName`, it is side work,
 * which neither waits for the main work nor keeps it from beginning.
 */
export function start<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  work: R['working'] & Work,
  task: Task,
  sideName?: string,
): Result<StageViews[K]> {
  const controller = new AbortController()
  if (sideName) {
    record.sideWork.set(sideName, { work, controller })
  } else {
    record.working = work
    record.controller = controller
    record.error = null
    record.missingRepository = null
    record.takenOver = null
  }
  noteWork()
  store.emit(record)
  // Once the work has claimed a run, the service takes all that it sends for that run's.
  void inDrive(null, () => carryOut(store, record, task, controller, sideName))
  return store.reply(record)
}

async function carryOut<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  task: Task,
  controller: AbortController,
  sideName?: string,
): Promise<void> {
  const { signal } = controller
  const lastSteps: LastStep[] = []
  let whyLost: Failure | null = null

  const changeWork = (part: Partial<Work>) => {
    const sideWork = sideName ? record.sideWork.get(sideName) : undefined
    if (sideWork) sideWork.work = { ...sideWork.work, ...part }
    else if (!sideName && record.working) record.working = { ...record.working, ...part }
  }

  await runTask(task, {
    signal,
    say(activity) {
      changeWork({ activity })
      store.emit(record, ACTIVITY_MS)
    },
    atEnd: lastStep => lastSteps.push(lastStep),
    lose(why) {
      whyLost ??= why ?? null
      controller.abort(LOST)
    },
  })

  const { drivenRunId } = record
  if (signal.reason !== QUITTING) {
    // Whoever has clicked "Stop" doesn't wait long for a service that is away.
    const orSoon = <T>(request: Promise<T>) =>
      signal.reason === STOPPED ? inTime(SOON_MS, request) : request
    settleAnswers(record)
    for (const lastStep of lastSteps) await orSoon(lastStep(store.waits(record)))
    // All is done and told. What follows only reads, so nobody who quits now has to be asked about this work.
    changeWork({ harmless: true })
    // Otherwise, what the work itself has changed would look like a change that somebody else has made.
    await orSoon(store.refresh(record))
  }

  if (sideName) {
    record.sideWork.delete(sideName)
  } else {
    record.working = null
    record.controller = null
  }
  if (signal.reason === LOST) await showLoss(store, record, drivenRunId, whyLost)
  store.showAfterWork(record)
  if (signal.reason !== QUITTING && signal.reason !== LOST) task.ended?.(signal.aborted)
}

/** Never fails: the task itself is told how it has ended. */
async function runTask(task: Task, job: Job): Promise<void> {
  const { signal } = job
  try {
    await task.run(job)
  } catch (error) {
    // The work guard closes the runs of what the end of the application has stopped.
    if (signal.reason === QUITTING) return
    const stopped = signal.aborted
    const thrown = failureOf(error)
    const failure = stopped
      ? WAS_STOPPED
      : { ...thrown, message: thrown.message || 'It stopped without saying why. Try again.' }
    await task
      .failed({ ...failure, stopped, lost: signal.reason === LOST })
      .catch(error => console.error('[plovin] After a failure:', error))
  }
}

/** Reads how far the other computer has got with the run, and notes why this one has lost it. */
async function showLoss<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  runId: string | null,
  why: Failure | null,
): Promise<void> {
  await store.recordOf(record.project.id, { reload: true })
  if (why) {
    record.error = why
    return
  }
  const run = record.runs.find(({ id, status }) => id === runId && status !== 'canceled')
  if (run) record.takenOver = { run: run.id, by: run.drive?.memberId ?? null, at: new Date().toISOString() }
}

/** Keeps others out during an operation that is over in a moment, as a save. With `shownWork`, the screens show it as work. */
export async function exclusive<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  operation: () => Promise<Result<unknown>>,
  shownWork: R['working'] = null,
): Promise<Result<StageViews[K]>> {
  record.isLocked = true
  record.working = shownWork
  store.emit(record)
  const result = await operation().catch(error => fail('save_failed', messageOf(error)))
  record.isLocked = false
  record.working = null
  store.showAfterWork(record)
  return result.ok ? store.reply(record) : result
}

const LOOK_MS = 50

/** Waits until the main work has ended, and answers whether it did so in time. `goesOn` can count other work, too. */
export async function isIdle(record: StageRecord, withinMs: number, goesOn = isBusy): Promise<boolean> {
  const deadline = Date.now() + withinMs
  while (goesOn(record) && Date.now() < deadline) await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  return !goesOn(record)
}

/** Refuses a change while main work goes on, here or on another computer. `busyText` says what the work is. */
export function refusedNow(record: StageRecord, busyText: string): Result<never> | null {
  return isBusy(record) ? fail('busy', busyText) : refusedElsewhere(record)
}

/** Refuses what can't be done as things stand: "Nothing is running." */
export const no = (message: string): Result<never> => fail('invalid_state', message)

/** Refuses a change only while another computer works on the stage: it may be made beside the work here. */
export const refusedElsewhere = (record: StageRecord): Result<never> | null =>
  elsewhereOf(record) && fail('driven_elsewhere', 'Another computer is working on this stage right now.')
