// The catalog of tools that other programs can call through the application's MCP server. Support people can use most of those that
// only read.

import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { registerBacklogTools } from './backlog'
import { registerContextTools } from './context'
import { registerGateTools } from './gates'
import { registerPipelineTools } from './pipeline'
import { registerProjectTools } from './projects'
import { registerArtifactResources } from './resources'
import { registerStageTools } from './stages'
import { registerTeamTools } from './team'

/** Registers all tools. The server must not be connected yet. */
export function registerCatalog(server: McpServer): void {
  registerContextTools(server)
  registerProjectTools(server)
  registerPipelineTools(server)
  registerBacklogTools(server)
  registerStageTools(server)
  registerGateTools(server)
  registerTeamTools(server)
  registerArtifactResources(server)
}
