// Tells a hosted server that this application no longer uses its access. What it answers changes nothing here.

import { boundedFetch } from '../mcp-client'
import { readGrant } from './grants'
import type { HostedServer } from './servers'

export async function revoke(server: HostedServer): Promise<void> {
  const { tokens, client } = await readGrant(server.toolId)
  if (!tokens) return
  try {
    const { discoverOAuthServerInfo } = await import('@modelcontextprotocol/sdk/client/auth.js')
    const fetchFn = boundedFetch()
    const { authorizationServerMetadata: metadata } = await discoverOAuthServerInfo(server.url, { fetchFn })
    const address = metadata && 'revocation_endpoint' in metadata && metadata.revocation_endpoint
    if (!address) return
    const renewable = Boolean(tokens.refresh_token)
    await fetchFn(String(address), {
      method: 'POST',
      body: new URLSearchParams({
        token: tokens.refresh_token ?? tokens.access_token,
        token_type_hint: renewable ? 'refresh_token' : 'access_token',
        ...(client && { client_id: client.client_id }),
      }),
    })
  } catch {
    // The user wants it forgotten, also when the server can't be reached.
  }
}
