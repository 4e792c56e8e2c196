// One piece of work at a time for each record: its beginning, what is shown of it, and its end, however it comes.

import { fail, type Result } from '../../core/result'
import { isBusy, type StageRecord, type Work } from './stage-record'
import type { StageStore } from './store'

export interface Job {
  signal: AbortSignal
  /** Shows what is being done now. */
  say(activity: string): void
}

export interface Failure {
  /** "Stopped." when the user has stopped it. */
  message: string
  stopped: boolean
}

export interface Task {
  run(job: Job): Promise<void>
  failed(failure: Failure): Promise<void>
}

/** Why work is stopped when the application quits. */
export const QUITTING = 'The application quits.'

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** Goes on by itself: the answer shows it at work already. */
export function start<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  work: R['working'] & Work,
  task: Task,
): Result<V> {
  const controller = new AbortController()
  Object.assign(r, { working: work, controller, error: null, missingRepository: null })
  store.emit(r)
  void carryOut(store, r, task, controller.signal)
  return store.reply(r)
}

async function carryOut<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  task: Task,
  signal: AbortSignal,
): Promise<void> {
  const say = (activity: string) => {
    if (r.working) r.working = { ...r.working, activity }
    store.emitSoon(r)
  }
  try {
    await r.writes
    await task.run({ signal, say })
  } catch (error) {
    // The work guard closes the runs of what the end of the application has stopped.
    if (signal.reason !== QUITTING) {
      const stopped = signal.aborted
      const message = stopped ? 'Stopped.' : messageOf(error) || 'Something went wrong.'
      await task
        .failed({ message, stopped })
        .catch(error => console.error('[plovin] After a failure:', error))
    }
  }
  // What the work itself has changed must not look like a change that somebody else has made.
  if (signal.reason !== QUITTING) await store.refresh(r)
  Object.assign(r, { working: null, controller: null })
  store.rest(r)
}

/** For what is over in a moment, and answers how it went. `shown` has it look like work. */
export async function exclusive<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  operation: () => Promise<Result<unknown>>,
  shown: Work | null = null,
): Promise<Result<V>> {
  Object.assign(r, { held: true, working: shown })
  store.emit(r)
  const result = await operation().catch(error => fail('save_failed', messageOf(error)))
  Object.assign(r, { held: false, working: null })
  store.rest(r)
  return result.ok ? store.reply(r) : result
}

const LOOK_MS = 50

/** Whether the record's work has ended in time. */
export async function isIdle(r: StageRecord, withinMs: number): Promise<boolean> {
  const until = Date.now() + withinMs
  while (isBusy(r) && Date.now() < until) await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  return !isBusy(r)
}
