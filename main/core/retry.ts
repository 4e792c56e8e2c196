// Tries again what may go better in a moment.

import { setTimeout } from 'node:timers/promises'

/** How long to wait before the next try, in ms. Null or undefined: there is none. */
type Wait = number | null | undefined

interface RetryOptions<T> {
  afterError?: (error: unknown, attempt: number) => Wait
  /** For work that answers a failure as a value, instead of throwing it. */
  afterAnswer?: (answer: T, attempt: number) => Wait
  /** Once it fires there is no further try, and the last one's answer or error counts. */
  signal?: AbortSignal
  sleep?: (ms: number, signal?: AbortSignal) => Promise<void>
}

const pause = (ms: number, signal?: AbortSignal) => setTimeout(ms, undefined, { signal }).catch(() => {})

/** `work` gets the number of the try, beginning with 1. */
export async function retry<T>(
  work: (attempt: number) => Promise<T>,
  { afterError, afterAnswer, signal, sleep = pause }: RetryOptions<T>,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    const [outcome] = await Promise.allSettled([work(attempt)])
    const isAnswer = outcome.status === 'fulfilled'

    let waitMs: Wait = null
    if (!signal?.aborted) {
      waitMs = isAnswer ? afterAnswer?.(outcome.value, attempt) : afterError?.(outcome.reason, attempt)
    }
    if (waitMs != null) {
      await sleep(waitMs, signal)
      if (!signal?.aborted) continue
    }

    if (isAnswer) return outcome.value
    throw outcome.reason
  }
}
