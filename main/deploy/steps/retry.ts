// Tries again what a tool couldn't do for a moment.

import { retry } from '../../core/retry'
import { throwIfCanceled } from './errors'
import type { StepContext } from './records'

/** Seconds before the second, the third and the fourth try. */
const BACKOFF_S = [5, 10, 20]

/** For tests: how long a second takes. */
export interface Pace {
  secondMs?: number
}

interface Retries extends Pace {
  /** Whether the failure may pass by itself. All others are thrown at once. */
  transient(error: unknown): boolean
  onFirstError?(error: unknown): void
}

/** Up to four tries, with longer and longer waits between them. The log tells of them in one line. */
export async function withRetry<T>(
  { signal, add, activity }: Pick<StepContext, 'signal' | 'add' | 'activity'>,
  work: (attempt: number) => Promise<T>,
  { transient, onFirstError, secondMs = 1000 }: Retries,
): Promise<T> {
  const notes: string[] = []
  const afterError = (error: unknown, attempt: number) => {
    if (!transient(error)) return null
    if (attempt === 1) onFirstError?.(error)

    const seconds = BACKOFF_S[attempt - 1]
    if (seconds === undefined) {
      add(`${notes.join(' … ')} — giving up`, 'retry')
      return null
    }
    const count = `${attempt}/${BACKOFF_S.length}`
    notes.push(`retry ${count} in ${seconds}s`)
    activity(`Retrying in ${seconds} s (${count})…`)
    return seconds * secondMs
  }

  const result = await retry(work, { afterError, signal }).catch(error => {
    throwIfCanceled(signal)
    throw error
  })
  if (notes.length) add(`${notes.join(' … ')} — answered`, 'retry')
  return result
}
