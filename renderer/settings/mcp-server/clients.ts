/** The texts that users paste into the settings of other programs, so that these find the application's MCP server. */
import type { McpServerStatus } from '../../../main/mcp-support/records'

export interface ClientConfig {
  id: string
  label: string
  text: string
}

const SERVER_NAME = 'plovin-sdlc'

const jsonConfig = (server: object) => JSON.stringify({ mcpServers: { [SERVER_NAME]: server } }, null, 2)

/** Empty while the server doesn't run: then there is no address to connect to. */
export function clientConfigs({ url, token, stdio }: McpServerStatus): ClientConfig[] {
  if (!url || !token) return []
  const bearer = `Bearer ${token}`
  return [
    {
      id: 'cursor',
      label: 'Cursor (mcp.json)',
      text: jsonConfig({ url, headers: { Authorization: bearer } }),
    },
    {
      id: 'claude',
      label: 'Claude Code',
      text: `claude mcp add --transport http ${SERVER_NAME} ${url} --header "Authorization: ${bearer}"`,
    },
    {
      id: 'codex',
      label: 'Codex (config.toml)',
      text: `[mcp_servers.${SERVER_NAME}]\nurl = "${url}"\nhttp_headers = { Authorization = "${bearer}" }`,
    },
    ...(stdio
      ? [{ id: 'stdio', label: 'Stdio bridge (clients that cannot use HTTP)', text: jsonConfig(stdio) }]
      : []),
  ]
}
