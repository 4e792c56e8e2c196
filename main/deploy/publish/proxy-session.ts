// How the steps use Nginx Proxy Manager: signed in, with several tries while it restarts, and with its failures as those of the
// step.

import {
  ProxyError,
  type ProxyLogin,
  type ProxySession,
  proxyCauses,
  readProxyLogin,
  signIn,
} from '../../connectors'
import { OS } from '../../core/platform'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { type Pace, withRetry } from '../steps/retry'

const toolId = 'nginx_proxy_manager'

/** Signs in and does the work. `pace` is for tests, which can't wait as long as people. */
export async function onProxy<T>(
  context: StepContext,
  pace: Pace,
  work: (
    session: ProxySession,
    login: ProxyLogin,
    /** Makes the request again when there is no answer. */
    patiently: <A>(request: (attempt: number) => Promise<A>) => Promise<A>,
  ) => Promise<T>,
): Promise<T> {
  const { signal, add } = context
  const login = await readProxyLogin()
  if (!login) {
    const causes = ['Sign in to it in Integrations → Nginx Proxy Manager.']
    throw new StepError(`Nginx Proxy Manager isn’t set up on ${OS.thisDevice}.`, causes, {
      toolId,
      code: 'proxy_login',
    })
  }

  const startedAt = performance.now()
  const transient = (error: unknown) => error instanceof ProxyError && error.network
  const onFirstError = (error: unknown) => {
    // `frame` is the line of the stack trace that shows where the connection failed.
    const { request, message, frame } = error as ProxyError
    if (request) add(request)
    add(`Error: ${message}`, 'error')
    if (frame) add(frame, 'dim')
  }
  const patiently = <A>(request: (attempt: number) => Promise<A>) =>
    withRetry(context, request, { transient, onFirstError, ...pace })

  try {
    const session = await patiently(() => signIn(login, signal))
    return await work(session, login, patiently)
  } catch (error) {
    throwIfCanceled(signal)
    if (!(error instanceof ProxyError)) throw error
    throw new StepError(error.message, proxyCauses(error, login.url), {
      toolId,
      unreachable: error.network,
      ...(error.refused && { code: 'proxy_login' }),
      latencyMs: Math.round(performance.now() - startedAt),
    })
  }
}
