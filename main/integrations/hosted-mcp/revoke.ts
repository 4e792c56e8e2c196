// Tells a hosted server that this application no longer uses its access.

import { boundedFetch } from '../mcp-client'
import { readGrant } from './grants'
import type { HostedServer } from './servers'

/** True when the server has confirmed it, or had given no access. False isn't final: the access is forgotten here in any case. */
export async function revokeGrant(server: HostedServer): Promise<boolean> {
  const { tokens, client } = await readGrant(server.toolId)
  if (!tokens) return true
  try {
    const { discoverOAuthServerInfo } = await import('@modelcontextprotocol/sdk/client/auth.js')
    const fetchFn = boundedFetch()
    const { authorizationServerMetadata: metadata } = await discoverOAuthServerInfo(server.url, { fetchFn })
    const address = metadata && 'revocation_endpoint' in metadata && metadata.revocation_endpoint
    if (!address) return false

    const answer = await fetchFn(String(address), {
      method: 'POST',
      redirect: 'manual',
      body: new URLSearchParams({
        token: tokens.refresh_token ?? tokens.access_token,
        token_type_hint: tokens.refresh_token ? 'refresh_token' : 'access_token',
        ...(client && { client_id: client.client_id }),
      }),
    })
    return answer.ok
  } catch {
    return false
  }
}
