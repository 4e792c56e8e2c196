// The MCP servers of a turn, as its options name them.

import { type Fields, fieldsOf, listOf, objectIn, textOf } from '../../../common/json'

export type McpServer =
  | { type: 'http'; url: string; headers?: Record<string, string> }
  | { type: 'stdio'; command: string; args: string[]; env?: Record<string, string> }

/** Reads JSON with `mcpServers`. Any other text counts as a configuration without servers. */
export function mcpServers(config: string | undefined): Record<string, McpServer> {
  const servers = fieldsOf(objectIn(config?.trim() ?? '')?.mcpServers)
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => [name, toServer(fieldsOf(server))]),
  )
}

function toServer(server: Fields): McpServer {
  const record = (value: unknown) => (value ? (fieldsOf(value) as Record<string, string>) : undefined)
  if (server.type === 'http') {
    const headers = record(server.headers)
    return { type: 'http', url: textOf(server.url) ?? '', ...(headers && { headers }) }
  }
  const env = record(server.env)
  const args = listOf(server.args).map(String)
  return { type: 'stdio', command: textOf(server.command) ?? '', args, ...(env && { env }) }
}
