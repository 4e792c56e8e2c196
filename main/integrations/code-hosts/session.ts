// The MCP server that a code host runs itself, asked with the token that the user has connected it with.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { github } from '../../git'
import type { ProviderId, ToolSession } from '../../git/github'
import { withMcp } from '../mcp-client'

const ANSWER_MS = 20_000

/** Throws, with a sentence for the user. */
export async function withRemoteSession<T>(
  provider: ProviderId,
  use: (session: ToolSession) => Promise<T>,
): Promise<T> {
  const remote = github.REMOTE[provider]
  if (!remote) throw new Error(`Nenhum servidor remoto para ${provider}.`)
  const token = await github.getToken(provider)
  if (!token) throw new Error('Provider não conectado.')
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const transport = new StreamableHTTPClientTransport(new URL(remote.url), {
    requestInit: { headers: { authorization: `Bearer ${token}` } },
  })
  const work = (client: Client) =>
    use({
      callTool: (name, args = {}) => client.callTool({ name, arguments: args }) as Promise<CallToolResult>,
    })
  return withMcp(transport, work, { timeoutMs: ANSWER_MS })
}
