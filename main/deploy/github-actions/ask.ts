import type { Result } from '../../core/result'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { withRetry } from '../steps/retry'

/** For tests: how long a second takes. */
export interface Pace {
  secondMs?: number
}

const toolId = 'github_actions'

/** What GitHub doesn't do ends the step, with GitHub's reason. */
export async function must<T>(answer: Promise<Result<T>>, causes: readonly string[] = []): Promise<T> {
  const started = performance.now()
  const result = await answer
  if (result.ok) return result.data
  const { code, message } = result.error
  const unreachable = code === 'network_error' || code === 'unavailable'
  const latencyMs = Math.round(performance.now() - started)
  throw new StepError(message, unreachable ? [] : causes, { toolId, unreachable, latencyMs })
}

/** For questions: they may be asked again. */
export async function ask<T>(
  context: StepContext,
  question: () => Promise<Result<T>>,
  pace: Pace,
): Promise<T> {
  throwIfCanceled(context.signal)
  const transient = (error: unknown) => error instanceof StepError && Boolean(error.failure.unreachable)
  return withRetry(context, () => must(question()), { transient, ...pace })
}
