/** What a user pastes into the settings of other programs, so that they find the application's MCP server. */
import type { McpServerStatus } from '../../../main/mcp-support/records'

export interface ClientConfig {
  id: string
  label: string
  text: string
}

const NAME = 'plovin-sdlc'

const json = (server: object) => JSON.stringify({ mcpServers: { [NAME]: server } }, null, 2)

/** None while the server doesn't run. */
export function clientConfigs({ url, token, stdio }: McpServerStatus): ClientConfig[] {
  if (!url || !token) return []
  const bearer = `Bearer ${token}`
  return [
    { id: 'cursor', label: 'Cursor (mcp.json)', text: json({ url, headers: { Authorization: bearer } }) },
    {
      id: 'claude',
      label: 'Claude Code',
      text: `claude mcp add --transport http ${NAME} ${url} --header "Authorization: ${bearer}"`,
    },
    {
      id: 'codex',
      label: 'Codex (config.toml)',
      text: `[mcp_servers.${NAME}]\nurl = "${url}"\nhttp_headers = { Authorization = "${bearer}" }`,
    },
    ...(stdio
      ? [{ id: 'stdio', label: 'Stdio bridge (clients that cannot use HTTP)', text: json(stdio) }]
      : []),
  ]
}
