// Repeats an agent's turn that has failed for a passing reason, as a network that was away. It waits longer each time,
// and says so before it waits.

import { retry } from '../../core/retry'
import { isTransient, MAX_ATTEMPTS, reasonWithoutAdvice, retryDelayMs, waitText } from '../../integrations'

/** What is known of an attempt that has failed and will be made again. Some stages write it into their log as it is. */
export interface RetryNotice {
  /** Which attempt has just failed. The first is 1. */
  attempt: number
  max: number
  delayMs: number
  error: string
}

interface RetryOptions {
  signal: AbortSignal
  onRetry(notice: RetryNotice): void
  max?: number
  baseMs?: number
}

export async function withRetries<
  T extends { ok: boolean; error: string | null; code: string | null; exhausted?: boolean },
>(
  turn: (attempt: number) => Promise<T>,
  { signal, onRetry, max = MAX_ATTEMPTS, baseMs }: RetryOptions,
): Promise<T & { attempts: number }> {
  let hasTriedAll = false
  const work = async (attempt: number) => ({ ...(await turn(attempt)), attempts: attempt })
  const result = await retry(work, {
    signal,
    afterAnswer({ ok, error, code, exhausted }, attempt) {
      // `exhausted`: the agent has already tried again for minutes by itself.
      if (ok || !error || exhausted || !isTransient({ code, error })) return null
      hasTriedAll = attempt >= max
      if (hasTriedAll) return null
      const delayMs = retryDelayMs(attempt, baseMs)
      onRetry({ attempt, max, delayMs, error })
      return delayMs
    },
  })
  return hasTriedAll ? { ...result, error: `${result.error} (failed ${max} times)` } : result
}

/** For the run's log. */
export const retryNote = ({ attempt, max, delayMs, error }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed: ${reasonWithoutAdvice(error)}. Trying again in ${waitText(delayMs)}.`

/** For the screen, while it waits. */
export const retryActivity = ({ attempt, max, delayMs }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed — trying again in ${waitText(delayMs)}…`
