/** The props of the panels that connect a service. */

import type { ConnectorStatus } from '../../../common/connections'
import type { IntegrationStatus } from '../../../main/integrations/records'
import type { McpToolController } from '../controllers/mcp-tool'
import type { TerminalSession } from '../controllers/terminal'

export interface McpSetupProps {
  toolId: string
  name: string
  stagesLabel: string
  /** Whether the workspace has the tool as connected, even if it doesn't work at the moment. */
  connected: boolean
  integrationStatus: IntegrationStatus
  tool: McpToolController
  session: TerminalSession
  /** Rises by one each time the user clicks on “Rotate token” in the drawer. */
  rotateSignal: number
}

export type McpPanelProps = McpSetupProps & { status: ConnectorStatus }
