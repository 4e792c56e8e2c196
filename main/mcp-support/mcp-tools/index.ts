// What other programs can ask of the application, through its own MCP server or, as far as it only reads, through remote
// support.

import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { registerBacklogTools } from './backlog'
import { registerContextTools } from './context'
import { registerGateTools } from './gates'
import { registerPipelineTools } from './pipeline'
import { registerProjectTools } from './projects'
import { registerArtifactResources } from './resources'
import { registerStageTools } from './stages'
import { registerTeamTools } from './team'

/** On a server that isn't connected yet. */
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
