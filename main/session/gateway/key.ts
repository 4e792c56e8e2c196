// The signed-in user's keys: one to the model gateway, and one to the secrets of their vault. Some servers give a single key
// for both.

import { KEY_LOST } from '../../../common/refusals'
import { config } from '../../core/config'
import { redact, remember } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { getIdToken, onSessionChange } from '../id-token'
import { exchange } from '../service/client'

/** The error code for an account without a key. Asking again doesn't help. */
export const NO_KEY = 'no_gateway_key'

interface Keys {
  gateway: string
  /** Opens the user's own secrets. It never changes, even when the gateway's key is replaced: nothing else opens them. */
  vault: string
  /** Opens the secrets of the team. Null while the user runs no stages in it; missing where the server knows no teams. */
  team?: string | null
}

let cachedKeys: Keys | null = null
/** Another one for each session: a key that arrives late must not pass for the next user's. */
let currentSession = Symbol()

onSessionChange(() => {
  cachedKeys = null
  currentSession = Symbol()
})

/** Where the gateway has OpenAI's interface. */
export const gatewayUrl = (): string => `${config().accountsUrl}/v1`

/** Where the gateway has Anthropic's interface. Its clients add the path themselves. */
export const anthropicOrigin = (): string => config().accountsUrl

export const cachedGatewayKey = (): string | null => cachedKeys?.gateway ?? null

/** For a key that the gateway has refused: the next caller fetches a new one. */
export function forgetGatewayKey(): void {
  cachedKeys = null
}

export async function gatewayKey(options?: { refresh: boolean }): Promise<Result<string>> {
  const keys = await userKeys(options)
  return keys.ok ? ok(keys.data.gateway) : keys
}

/**
 * The keys that open secrets. The first one seals new secrets: in a team, that is the team's. The user's own still opens
 * what they had sealed before the team had a key.
 */
export async function vaultKeys(): Promise<Result<string[]>> {
  // Somebody who ran no stages in the team may do so by now.
  const keys = await userKeys({ refresh: cachedKeys?.team === null })
  if (!keys.ok) return keys
  const { team, vault } = keys.data
  return ok([team, vault].filter(key => typeof key === 'string'))
}

async function userKeys({ refresh = false } = {}): Promise<Result<Keys>> {
  if (cachedKeys && !refresh) return ok(cachedKeys)
  const sessionOfRequest = currentSession
  const keys = await fetchKeys()
  if (sessionOfRequest !== currentSession) return signedOut()
  if (keys.ok) cachedKeys = keys.data
  return keys
}

/**
 * Makes new keys in place of those that can never be read on this computer again. They open nothing that the old ones
 * sealed.
 */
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
  const vault = textOf(body?.data?.token)
  if (!answer.data.ok || !vault) {
    const reason = body?.error?.message || body?.message || `The Plovin Platform answered ${status}.`
    const isLost = body?.error?.code === KEY_LOST
    return fail(isLost ? KEY_LOST : 'service_unavailable', redact(String(reason)))
  }

  const teamToken = body?.data?.teamToken
  const keys: Keys = {
    vault,
    gateway: textOf(body?.data?.gatewayToken) ?? vault,
    ...(teamToken !== undefined && { team: textOf(teamToken) }),
  }
  for (const key of Object.values(keys)) {
    if (key) remember('Plovin Platform key', key)
  }
  return ok(keys)
}

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)

interface KeyAnswer {
  data?: { token?: unknown; gatewayToken?: unknown; teamToken?: unknown }
  message?: string
  error?: { code?: string; message?: string }
}
