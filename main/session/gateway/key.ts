// The signed-in user's keys: to the model gateway, and to the secrets of their vault. A server may give one for both.

import { KEY_LOST } from '../../../common/refusals'
import { config } from '../../core/config'
import { redact, remember } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { getIdToken, onSessionChange } from '../id-token'
import { exchange } from '../service/client'

/** The account has none, and gets none by asking again. */
export const NO_KEY = 'no_gateway_key'

interface Keys {
  gateway: string
  /** Stays the same when the other has to be replaced: nothing else opens what was sealed under it. */
  vault: string
  /** The same for the secrets of a team. Null as long as the user runs no stages in it. */
  team?: string | null
}

let keys: Keys | null = null
/** Changes with the session: a key that arrives late must not pass for the next user's. */
let session = Symbol()

onSessionChange(() => {
  keys = null
  session = Symbol()
})

/** OpenAI's interface. */
export const gatewayUrl = (): string => `${config().accountsUrl}/v1`

/** Anthropic's interface, whose clients add the path themselves. */
export const anthropicOrigin = (): string => config().accountsUrl

export const cachedGatewayKey = (): string | null => keys?.gateway ?? null

/** After the gateway has refused it: the next caller asks for it again. */
export function forgetGatewayKey(): void {
  keys = null
}

export async function gatewayKey(options?: { refresh: boolean }): Promise<Result<string>> {
  const known = await userKeys(options)
  return known.ok ? ok(known.data.gateway) : known
}

/** The first seals new secrets. The user's own still opens what they had sealed before the team had one. */
export async function vaultKeys(): Promise<Result<string[]>> {
  const known = await userKeys({ refresh: keys?.team === null })
  return known.ok ? ok([known.data.team, known.data.vault].filter(key => typeof key === 'string')) : known
}

async function userKeys({ refresh = false } = {}): Promise<Result<Keys>> {
  if (keys && !refresh) return ok(keys)
  const asked = session
  const fetched = await fetchKeys()
  if (asked !== session) return signedOut()
  if (fetched.ok) keys = fetched.data
  return fetched
}

/** For keys that can never be read on this computer again: new ones, which open nothing that the old one sealed. */
export async function newKeys(): Promise<Result<unknown>> {
  forgetGatewayKey()
  return fetchKeys('POST')
}

const signedOut = () => fail('unauthorized', 'Your Plovin session expired. Sign in again.')

async function fetchKeys(method = 'GET'): Promise<Result<Keys>> {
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
  const gateway = body?.data?.gatewayToken
  const team = body?.data?.teamToken
  const fetched: Keys = {
    vault: issued,
    gateway: typeof gateway === 'string' && gateway ? gateway : issued,
    ...(team !== undefined && { team: typeof team === 'string' && team ? team : null }),
  }
  for (const key of Object.values(fetched)) {
    if (key) remember('Plovin Platform key', key)
  }
  return ok(fetched)
}

interface KeyAnswer {
  data?: { token?: unknown; gatewayToken?: unknown; teamToken?: unknown }
  message?: string
  error?: { code?: string; message?: string }
}
