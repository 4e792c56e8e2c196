// Repeats an agent's turn that failed for a passing reason, with growing waits, and tells before each of them.

import { setTimeout as sleep } from 'node:timers/promises'
import { isTransient, MAX_ATTEMPTS, reasonAlone, retryDelayMs, waitText } from '../../integrations'

/** Also what the logs keep of it. */
export interface RetryNotice {
  /** The one that has just failed, from 1. */
  attempt: number
  max: number
  delayMs: number
  error: string
}

export interface RetryOptions {
  signal: AbortSignal
  onRetry(notice: RetryNotice): void
  max?: number
  baseMs?: number
}

export async function withRetries<T extends { ok: boolean; error: string | null; exhausted?: boolean }>(
  turn: (attempt: number) => Promise<T>,
  { signal, onRetry, max = MAX_ATTEMPTS, baseMs }: RetryOptions,
): Promise<T & { attempts: number }> {
  for (let attempt = 1; ; attempt++) {
    const result = { ...(await turn(attempt)), attempts: attempt }
    const { ok, error, exhausted } = result
    if (ok || !error || exhausted || !isTransient(error) || signal.aborted) return result
    if (attempt >= max) return { ...result, error: `${error} (failed ${max} times)` }
    const delayMs = retryDelayMs(attempt, baseMs)
    onRetry({ attempt, max, delayMs, error })
    await sleep(delayMs, undefined, { signal }).catch(() => {})
    if (signal.aborted) return result
  }
}

export const retryNote = ({ attempt, max, delayMs, error }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed: ${reasonAlone(error)}. Trying again in ${waitText(delayMs)}.`

export const retryActivity = ({ attempt, max, delayMs }: RetryNotice): string =>
  `Attempt ${attempt} of ${max} failed — trying again in ${waitText(delayMs)}…`
