// Tries again what may go better in a moment.

import { setTimeout } from 'node:timers/promises'

/** Before the next try, in ms. Without one, this was the last. */
type Wait = number | null | undefined

interface Retries<T> {
  afterError?: (error: unknown, attempt: number) => Wait
  /** For what tells its failures as values. */
  afterAnswer?: (answer: T, attempt: number) => Wait
  /** Once it fires there is no further try: what the last one has come to stands. */
  signal?: AbortSignal
  sleep?: (ms: number, signal?: AbortSignal) => Promise<void>
}

const pause = (ms: number, signal?: AbortSignal) => setTimeout(ms, undefined, { signal }).catch(() => {})

/** `work` is told which try it is, from 1. */
export async function retry<T>(
  work: (attempt: number) => Promise<T>,
  { afterError, afterAnswer, signal, sleep = pause }: Retries<T>,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    const [come] = await Promise.allSettled([work(attempt)])
    const isAnswer = come.status === 'fulfilled'
    const next = () => (isAnswer ? afterAnswer?.(come.value, attempt) : afterError?.(come.reason, attempt))
    const ms = signal?.aborted ? null : next()
    if (ms != null) await sleep(ms, signal)
    if (ms != null && !signal?.aborted) continue
    if (isAnswer) return come.value
    throw come.reason
  }
}
