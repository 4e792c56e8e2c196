// The signed-in user's key to the model gateway. The secrets of their vault are sealed under it, too.

import { KEY_LOST } from '../../../common/refusals'
import { config } from '../../core/config'
import { redact, remember } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { getIdToken, onSessionChange } from '../id-token'
import { exchange } from '../service/client'

/** The account has none, and gets none by asking again. */
export const NO_KEY = 'no_gateway_key'

let key: string | null = null
/** Changes with the session: a key that arrives late must not pass for the next user's. */
let session = Symbol()

onSessionChange(() => {
  key = null
  session = Symbol()
})

/** OpenAI's interface. */
export const gatewayUrl = (): string => `${config().accountsUrl}/v1`

/** Anthropic's interface, whose clients add the path themselves. */
export const anthropicOrigin = (): string => config().accountsUrl

export const cachedGatewayKey = (): string | null => key

/** After the gateway has refused it: the next caller asks for it again. */
export function forgetGatewayKey(): void {
  key = null
}

export async function gatewayKey({ refresh = false } = {}): Promise<Result<string>> {
  if (key && !refresh) return ok(key)
  const asked = session
  const fetched = await fetchKey()
  if (asked !== session) return signedOut()
  if (fetched.ok) key = fetched.data
  return fetched
}

/** For a key that can never be read on this computer again: a new one, which opens nothing that the old one sealed. */
export async function newGatewayKey(): Promise<Result<string>> {
  forgetGatewayKey()
  return fetchKey('POST')
}

const signedOut = () => fail('unauthorized', 'Your Plovin session expired. Sign in again.')

async function fetchKey(method = 'GET'): Promise<Result<string>> {
  let token: string | null
  try {
    token = await getIdToken()
  } catch (error) {
    return fail('network_error', (error as Error).message || 'Couldn’t reach the Plovin Platform.')
  }
  if (!token) return signedOut()
  const headers = { authorization: `Bearer ${token}` }
  const answer = await exchange(`${config().accountsUrl}/api/auth/litellm-token`, { method, headers })
  if (!answer.ok) return fail('network_error', 'Couldn’t reach the Plovin Platform.')
  const { status } = answer.data
  if (status === 404) {
    const message = 'Your Plovin Platform account has no AI gateway key yet. Contact support to enable it.'
    return fail(NO_KEY, message)
  }
  const body = (await answer.data.json().catch(() => null)) as KeyAnswer | null
  const issued = body?.data?.token
  if (!answer.data.ok || typeof issued !== 'string' || !issued) {
    const reason = body?.error?.message || body?.message || `The Plovin Platform answered ${status}.`
    const isLost = body?.error?.code === KEY_LOST
    return fail(isLost ? KEY_LOST : 'service_unavailable', redact(String(reason)))
  }
  remember('Plovin Platform key', issued)
  return ok(issued)
}

interface KeyAnswer {
  data?: { token?: unknown }
  message?: string
  error?: { code?: string; message?: string }
}
