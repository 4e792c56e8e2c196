// What other programs can ask of the application, through its own MCP server or, as far as it only reads, through remote
// support.

import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { registerContextTools } from './context'

/** On a server that isn't connected yet. */
export function registerCatalog(server: McpServer): void {
  registerContextTools(server)
}
