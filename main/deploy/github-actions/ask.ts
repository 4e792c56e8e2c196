// Requests to GitHub as the steps of a deployment make them: a failure ends the step, and a limit is waited for.

import { setTimeout as wait } from 'node:timers/promises'
import type { Result } from '../../core/result'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { type Pace, withRetry } from '../steps/retry'

const toolId = 'github_actions'

/** The longest that is waited for a limit, in seconds: GitHub counts the requests of an hour. */
const LONGEST_LIMIT_S = 3600

/**
 * Throws GitHub's reason as the step's error. When GitHub only refuses since there were too many requests, it hasn't done
 * anything, and the same request is made again later. `causes` are shown with an error that GitHub has answered itself.
 */
export async function requireAnswer<T>(
  context: StepContext,
  request: () => Promise<Result<T>>,
  { secondMs = 1000 }: Pace,
  causes: readonly string[] = [],
): Promise<T> {
  let waitedS = 0
  for (;;) {
    throwIfCanceled(context.signal)
    const startedAt = performance.now()
    const result = await request()
    if (result.ok) return result.data

    const { code, message, data } = result.error
    const seconds = Math.ceil(Number(data?.waitMs ?? 0) / 1000)
    waitedS += seconds
    if (!seconds || waitedS > LONGEST_LIMIT_S) {
      const unreachable = code === 'network_error' || code === 'unavailable'
      const latencyMs = Math.round(performance.now() - startedAt)
      throw new StepError(message, unreachable ? [] : causes, { toolId, unreachable, latencyMs })
    }
    context.add(`GitHub takes no more questions for ${seconds} s: waiting.`, 'retry')
    await wait(seconds * secondMs, undefined, { signal: context.signal }).catch(() => {})
  }
}

/** For requests that change nothing: these may be made again when there is no answer. */
export function ask<T>(context: StepContext, question: () => Promise<Result<T>>, pace: Pace): Promise<T> {
  const transient = (error: unknown) => error instanceof StepError && Boolean(error.failure.unreachable)
  return withRetry(context, () => requireAnswer(context, question, pace), { transient, ...pace })
}
