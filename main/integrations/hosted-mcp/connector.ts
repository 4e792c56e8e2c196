// The connector for hosted MCP servers, which the user opens to this application with their account there.

import { counted } from '../../../common/amounts'
import type { ConnectorStatus } from '../../../common/connections'
import { OS } from '../../core/platform'
import { lastAccountId } from '../../session'
import { blankStatus, type Connector } from '../connector'
import { allTools, explainMcpError, serverOf } from '../mcp-client'
import type { Outcome } from '../tool-adapter'
import { GrantError, hasGrant, refreshTokens, withSession } from './access'
import { authorize } from './authorize'
import { clearGrant, readGrant } from './grants'
import { revokeGrant } from './revoke'
import { type HostedServer, missingToolsMessage } from './servers'

/** How long the server may take for each page of its list of tools. */
const TOOLS_PAGE_MS = 20_000
const DAY_MS = 86_400_000

export const hostedConnector = (server: HostedServer): Connector => ({
  status: () => hostedStatus(server),
  test: () => test(server),
  configFor: ({ server: answered, tools }) => ({
    url: server.url,
    auth: `OAuth · ${server.account}`,
    ...(answered && { server: `${answered.name} ${answered.version}`.trim() }),
    tools: String(tools.length),
  }),
  authorizeCommand: `authorize ${server.url}`,
  authorize: (signal, prompt) => authorize(server, signal, prompt),
  rotate: () => rotate(server),
  async forget() {
    const user = lastAccountId()
    const isRevoked = await revokeGrant(server)
    await clearGrant(server.toolId, user)
    if (isRevoked) return null
    return `Plovin has forgotten its access to your ${server.account}, but nobody confirmed that it’s revoked there. Remove Plovin Arbenza in the settings of your ${server.account}.`
  },
})

export async function hostedStatus(server: HostedServer): Promise<ConnectorStatus> {
  const status = blankStatus({
    toolId: server.toolId,
    kind: 'oauth',
    transport: 'http',
    serverUrl: server.url,
    authorized: await hasGrant(server),
    // Stays 0 unless the server answers.
    latencyMs: 0,
  })
  if (!status.authorized) return status
  const started = performance.now()
  try {
    const answer = await withSession(
      server,
      async client => ({
        server: serverOf(client),
        tools: await allTools(client, { timeout: TOOLS_PAGE_MS }),
      }),
      // Its errors are shown in Integrations, so they needn't send the user there.
      { where: '' },
    )
    const missingTools = missingToolsMessage(
      server,
      answer.tools.map(({ name }) => name),
    )
    // `otherwise` is what the user can do in place of what needs these tools.
    const error = missingTools && `${missingTools} ${server.needs?.otherwise}`
    return { ...status, ...answer, error, latencyMs: Math.round(performance.now() - started) }
  } catch (error) {
    const refused = error instanceof GrantError
    return { ...status, authorized: !refused, error: explainMcpError(error) }
  }
}

async function test(server: HostedServer) {
  const { latencyMs = 0, ...status } = await hostedStatus(server)
  const { authorized, error, tools } = status
  const serverName = status.server ? `${status.server.name} ${status.server.version}`.trim() : server.product
  const message =
    error ??
    (authorized
      ? `${serverName} · ${counted(tools.length, 'tool')}`
      : `Plovin isn’t authorized for your ${server.account} on ${OS.thisDevice} yet.`)
  const ok = authorized && !error
  // This has to come after the test, because that may have renewed the authorization.
  const expiry = ok ? await tokenExpiry(server) : null
  // Another account may be allowed more, so this failure counts for this computer alone.
  const onlyHere = !authorized || (status.server !== null && !ok)
  return { ok, onlyHere, latencyMs, message, status, tokenExpiry: expiry }
}

async function tokenExpiry({ toolId, refreshTokenDays }: HostedServer): Promise<string | null> {
  const { tokens, tokensIssuedAt = '' } = await readGrant(toolId)
  const issuedAt = Date.parse(tokensIssuedAt)
  if (!refreshTokenDays || !tokens?.refresh_token || Number.isNaN(issuedAt)) return null
  return new Date(issuedAt + refreshTokenDays * DAY_MS).toISOString()
}

async function rotate(server: HostedServer): Promise<Outcome> {
  try {
    await refreshTokens(server)
    return { ok: true, message: 'Token rotated.' }
  } catch (error) {
    const message =
      error instanceof GrantError
        ? `There’s no ${server.account} authorization on ${OS.thisDevice} to renew. Authorize again.`
        : `Your ${server.account} didn’t renew the authorization (${explainMcpError(error).replace(/\.$/, '')}). Authorize again.`
    return { ok: false, message }
  }
}
