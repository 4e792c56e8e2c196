// Repeats an agent's turn that failed for a passing reason, with growing waits, and tells before each of them.

import { retry } from '../../core/retry'
import { isTransient, MAX_ATTEMPTS, reasonAlone, retryDelayMs, waitText } from '../../integrations'

/** Also what the logs keep of it. */
export interface RetryNotice {
  /** The one that has just failed, from 1. */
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
  let isWornOut = false
  const work = async (attempt: number) => ({ ...(await turn(attempt)), attempts: attempt })
  const result = await retry(work, {
    signal,
    afterAnswer({ ok, error, code, exhausted }, attempt) {
      if (ok || !error || exhausted || !isTransient({ code, error })) return null
      isWornOut = attempt >= max
      if (isWornOut) return null
      const delayMs = retryDelayMs(attempt, baseMs)
      onRetry({ attempt, max, delayMs, error })
      return delayMs
    },
  })
  return isWornOut ? { ...result, error: `${result.error} (failed ${max} times)` } : result
}

export const retryNote = ({ attempt, max, delayMs, error }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed: ${reasonAlone(error)}. Trying again in ${waitText(delayMs)}.`

export const retryActivity = ({ attempt, max, delayMs }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed — trying again in ${waitText(delayMs)}…`
