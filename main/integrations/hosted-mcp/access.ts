// Connects to a hosted MCP server with the access that the user has given to this application, and renews the access once it has
// run out.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { OS } from '../../core/platform'
import { Failed, inIntegrations, newFailure } from '../../core/result'
import { lastAccountId } from '../../session'
import { boundedFetch, withMcp } from '../mcp-client'
import { changeGrant, readGrant, withTokens } from './grants'
import type { HostedServer } from './servers'

const ANSWER_MS = 20_000

/** There is no authorization, or the server doesn't accept it any more, so the user has to act. Other errors may pass by themselves. */
export class GrantError extends Failed {
  constructor({ toolId }: Pick<HostedServer, 'toolId'>, message: string) {
    super(newFailure('not_authorized', message, inIntegrations(toolId)))
  }
}

export const hasGrant = async ({ toolId }: HostedServer): Promise<boolean> =>
  Boolean((await readGrant(toolId)).tokens)

/** Throws a `GrantError` when the user has to authorize again. `where` follows on "Authorize again" in its message. */
export async function withSession<T>(
  server: HostedServer,
  use: (client: Client) => Promise<T>,
  { signal, where = ' in Integrations' }: { signal?: AbortSignal; where?: string } = {},
): Promise<T> {
  if (!(await hasGrant(server))) {
    const message = `Plovin isn’t authorized for your ${server.account} on ${OS.thisDevice}. Authorize it in Integrations.`
    throw new GrantError(server, message)
  }
  const refusal = `The authorization for your ${server.account} expired or was revoked. Authorize again${where}.`
  // Whose grant it is gets noted now: somebody else may sign in while the session goes on.
  const authorizedFetch = fetchWithGrant(server, lastAccountId(), refusal)
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const transport = new StreamableHTTPClientTransport(new URL(server.url), { fetch: authorizedFetch })
  return withMcp(transport, use, { signal, timeoutMs: ANSWER_MS })
}

/** A `fetch` that sends the user's token. When the server refuses that, it is renewed, and the request is sent once more. */
const fetchWithGrant =
  (server: HostedServer, user: string | null, refusal: string) =>
  async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const send = (token: string) => {
      const headers = new Headers(init?.headers)
      headers.set('authorization', `Bearer ${token}`)
      return fetch(url, { ...init, headers })
    }

    const { tokens } = await readGrant(server.toolId, user)
    const firstResponse = await send(tokens?.access_token ?? '')
    if (firstResponse.status !== 401) return firstResponse
    await firstResponse.body?.cancel()

    const newTokens = await renew(server, user, tokens?.access_token)
    const secondResponse = newTokens && (await send(newTokens.access_token))
    if (secondResponse && secondResponse.status !== 401) return secondResponse
    throw new GrantError(server, refusal)
  }

/** Renewals in progress. Many servers accept a refresh token only once, so whoever needs a new token waits for the same renewal. */
const renewals = new Map<string, Promise<OAuthTokens | null>>()

/** Null when the user has to authorize again. `staleToken` is the token that the server has refused. */
function renew(server: HostedServer, user: string | null, staleToken?: string): Promise<OAuthTokens | null> {
  const key = `${server.toolId} ${user}`
  const runningRenewal = renewals.get(key)
  if (runningRenewal) return runningRenewal
  const renewal = renewNow(server, user, staleToken).finally(() => renewals.delete(key))
  renewals.set(key, renewal)
  return renewal
}

async function renewNow(
  server: HostedServer,
  user: string | null,
  staleToken?: string,
): Promise<OAuthTokens | null> {
  const { tokens, client } = await readGrant(server.toolId, user)
  if (tokens && tokens.access_token !== staleToken) return tokens
  if (!tokens?.refresh_token || !client) return null
  try {
    return await refreshTokens(server, user)
  } catch (error) {
    if (isRefusal(error)) return null
    throw error
  }
}

const REFUSALS = ['invalid_grant', 'invalid_client', 'unauthorized_client']

/** Whether the server has refused the authorization. A connection that broke says nothing about it. */
const isRefusal = (error: unknown) => REFUSALS.includes((error as { errorCode?: string }).errorCode ?? '')

/** Has the server issue new tokens, and stores them. Throws when there are none to renew, or when the server refuses. */
export async function refreshTokens(server: HostedServer, user = lastAccountId()): Promise<OAuthTokens> {
  const { tokens, client } = await readGrant(server.toolId, user)
  if (!tokens?.refresh_token || !client) throw new GrantError(server, 'There is no authorization to renew.')
  const { discoverOAuthServerInfo, refreshAuthorization } = await import(
    '@modelcontextprotocol/sdk/client/auth.js'
  )
  const fetchFn = boundedFetch()
  const serverInfo = await discoverOAuthServerInfo(server.url, { fetchFn })
  const newTokens = await refreshAuthorization(serverInfo.authorizationServerUrl, {
    metadata: serverInfo.authorizationServerMetadata,
    clientInformation: client,
    refreshToken: tokens.refresh_token,
    resource: serverInfo.resourceMetadata?.resource,
    fetchFn,
  })
  await changeGrant(
    server.toolId,
    // Meanwhile the user may have disconnected the server or authorized another account: that is left as it is.
    grant => (grant.tokens?.refresh_token === tokens.refresh_token ? withTokens(grant, newTokens) : grant),
    user,
  ).catch(() => {})
  return newTokens
}
