import { setTimeout as wait } from 'node:timers/promises'
import { Canceled, throwIfCanceled } from './errors'
import type { StepContext } from './records'

const BACKOFF_S = [5, 10, 20]

interface Retries {
  /** Whether it may pass by itself. */
  transient(error: unknown): boolean
  onFirstError?(error: unknown): void
  /** For tests: how long a second takes. */
  secondMs?: number
}

/** Up to four tries, with longer and longer waits between them. The log tells of them in one line. */
export async function withRetry<T>(
  { signal, add, activity }: Pick<StepContext, 'signal' | 'add' | 'activity'>,
  work: (attempt: number) => Promise<T>,
  { transient, onFirstError, secondMs = 1000 }: Retries,
): Promise<T> {
  const notes: string[] = []
  for (let attempt = 0; ; attempt++) {
    try {
      const result = await work(attempt)
      if (notes.length) add(`${notes.join(' … ')} — answered`, 'retry')
      return result
    } catch (error) {
      throwIfCanceled(signal)
      if (!transient(error)) throw error
      if (!attempt) onFirstError?.(error)
      const seconds = BACKOFF_S[attempt]
      if (seconds === undefined) {
        add(`${notes.join(' … ')} — giving up`, 'retry')
        throw error
      }
      const count = `${attempt + 1}/${BACKOFF_S.length}`
      notes.push(`retry ${count} in ${seconds}s`)
      activity(`Retrying in ${seconds} s (${count})…`)
      await wait(seconds * secondMs, undefined, { signal }).catch(() => {
        throw new Canceled()
      })
    }
  }
}
