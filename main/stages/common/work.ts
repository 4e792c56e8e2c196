// One piece of main work at a time for each record, and others beside it: their beginning, what is shown of them, and
// their end, however it comes.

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

export interface Job {
  signal: AbortSignal
  /** Shows what is being done now. */
  say(activity: string): void
  /**
   * Done when the work is over, whichever way it ended, but not at the end of the application. It is told what the stage needs of a
   * person now.
   */
  atEnd(last: (waitsFor: string | null) => Promise<unknown>): void
  /** Ends the work because another computer has the run now, or somebody has canceled it. `why`: what the user is to be told. */
  lose(why?: Failure): void
}

/** When the user has stopped the work, the message is "Stopped.". */
interface EarlyEnd extends Failure {
  stopped: boolean
  /** Another computer has the run now, or somebody has canceled it: there is nothing more to write. */
  lost: boolean
}

interface Task {
  run(job: Job): Promise<void>
  failed(end: EarlyEnd): Promise<void>
  /** The record is free again: what follows may begin. Not at the end of the application, nor after a loss. */
  ended?(stopped: boolean): void
}

/** Why work is stopped when the application quits: what is stopped by it writes nothing more. */
export const QUITTING = 'The application quits.'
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

const ACTIVITY_MS = 100
/** A service that doesn't answer keeps nobody waiting for longer. */
export const SOON_MS = 5000

/**
 * Goes on by itself: the answer shows it at work already. Under a name of its own it goes on beside the main work, which
 * it neither waits for nor keeps from beginning.
 */
export function start<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  work: R['working'] & Work,
  task: Task,
  beside?: string,
): Result<StageViews[K]> {
  const controller = new AbortController()
  if (beside) {
    record.beside.set(beside, { work, controller })
  } else {
    record.working = work
    record.controller = controller
    record.error = null
    record.missingRepository = null
    record.takenOver = null
  }
  noteWork()
  store.emit(record)
  // What it sends is known as the work's, from the claim on.
  void inDrive(null, () => carryOut(store, record, task, controller, beside))
  return store.reply(record)
}

async function carryOut<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  task: Task,
  controller: AbortController,
  beside?: string,
): Promise<void> {
  const { signal } = controller
  const lasts: Parameters<Job['atEnd']>[0][] = []
  let toldWhy: Failure | null = null
  const change = (part: Partial<Work>) => {
    const other = beside ? record.beside.get(beside) : undefined
    if (other) other.work = { ...other.work, ...part }
    else if (!beside && record.working) record.working = { ...record.working, ...part }
  }
  const say = (activity: string) => {
    change({ activity })
    store.emit(record, ACTIVITY_MS)
  }
  try {
    await task.run({
      signal,
      say,
      atEnd: last => lasts.push(last),
      lose(why) {
        toldWhy ??= why ?? null
        controller.abort(LOST)
      },
    })
  } catch (error) {
    // The work guard closes the runs of what the end of the application has stopped.
    if (signal.reason !== QUITTING) {
      const stopped = signal.aborted
      const known = failureOf(error)
      const failure = stopped
        ? WAS_STOPPED
        : { ...known, message: known.message || 'It stopped without saying why. Try again.' }
      await task
        .failed({ ...failure, stopped, lost: signal.reason === LOST })
        .catch(error => console.error('[plovin] After a failure:', error))
    }
  }
  const { driving } = record
  const soon = <T>(asked: Promise<T>) => (signal.reason === STOPPED ? inTime(SOON_MS, asked) : asked)
  // What the work itself has changed must not look like a change that somebody else has made.
  if (signal.reason !== QUITTING) {
    settleAnswers(record)
    for (const last of lasts) await soon(last(store.waits(record)))
    // All is done and told, and the rest is only read: nobody who quits now is asked about it.
    change({ harmless: true })
    await soon(store.refresh(record))
  }
  if (beside) {
    record.beside.delete(beside)
  } else {
    record.working = null
    record.controller = null
  }
  // The computer that has the run now has got further with it.
  if (signal.reason === LOST) {
    await store.recordOf(record.project.id, true)
    const run = record.runs.find(({ id, status }) => id === driving && status !== 'canceled')
    if (toldWhy) {
      record.error = toldWhy
    } else if (run) {
      record.takenOver = { run: run.id, by: run.drive?.memberId ?? null, at: new Date().toISOString() }
    }
  }
  store.rest(record)
  if (signal.reason !== QUITTING && signal.reason !== LOST) task.ended?.(signal.aborted)
}

/** For what is over in a moment, and answers how it went. `shown` has it look like work. */
export async function exclusive<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  operation: () => Promise<Result<unknown>>,
  shown: R['working'] = null,
): Promise<Result<StageViews[K]>> {
  record.held = true
  record.working = shown
  store.emit(record)
  const result = await operation().catch(error => fail('save_failed', messageOf(error)))
  record.held = false
  record.working = null
  store.rest(record)
  return result.ok ? store.reply(record) : result
}

const LOOK_MS = 50

/** Whether the record's work has ended in time; `goesOn` is asked where other work counts, too. */
export async function isIdle(record: StageRecord, withinMs: number, goesOn = isBusy): Promise<boolean> {
  const until = Date.now() + withinMs
  while (goesOn(record) && Date.now() < until) await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  return !goesOn(record)
}

/** First in every operation that changes something: the work here, or on another computer, must end before. */
export function refusedNow(record: StageRecord, words: string): Result<never> | null {
  return isBusy(record) ? fail('busy', words) : refusedElsewhere(record)
}

/** What can't be done as things stand. */
export const no = (message: string): Result<never> => fail('invalid_state', message)

/** For what may be done beside the work here. */
export const refusedElsewhere = (record: StageRecord): Result<never> | null =>
  elsewhereOf(record) && fail('driven_elsewhere', 'Another computer is working on this stage right now.')
