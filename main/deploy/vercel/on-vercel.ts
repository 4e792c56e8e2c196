// How the steps of a deployment use Vercel: with several tries, and with errors that say what the user can do.

import { OS } from '../../core/platform'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { type Pace, withRetry } from '../steps/retry'
import { stepCodeOf, type Vercel, VercelError, withVercel } from './client'

const toolId = 'vercel'

/** `work` may run several times, when the connection breaks off in the middle of it. */
export async function onVercel<T>(
  context: StepContext,
  work: (vercel: Vercel) => Promise<T>,
  pace: Pace,
): Promise<T> {
  const { plan, signal, add } = context
  const started = performance.now()
  throwIfCanceled(signal)
  const attempt = () => withVercel(plan.vercel?.teamId ?? null, work, signal)
  return withRetry(context, attempt, {
    transient: error => error instanceof VercelError && error.network,
    onFirstError: error => add(`Error: ${(error as Error).message}`, 'error'),
    ...pace,
  }).catch(error => {
    throwIfCanceled(signal)
    if (!(error instanceof VercelError)) throw error
    const latencyMs = Math.round(performance.now() - started)
    throw new StepError(error.message, causesOf(error), {
      toolId,
      unreachable: error.network,
      latencyMs,
      code: stepCodeOf(error),
    })
  })
}

function causesOf({ causes, grant, network }: VercelError): readonly string[] {
  if (causes.length) return causes
  if (grant) return ['Authorize Vercel again in Integrations → Vercel (the grant expired or was revoked).']
  return network
    ? [`Vercel’s MCP server didn’t answer: check ${OS.thisDevice}’s connection, then retry.`]
    : []
}
