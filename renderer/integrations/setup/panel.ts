/** What every panel that sets a service up gets. */

import type { ConnectorStatus } from '../../../common/connections'
import type { IntegrationStatus } from '../../../main/integrations/records'
import type { McpToolController } from '../controllers/mcp-tool'
import type { TerminalSession } from '../controllers/terminal'

export interface McpSetupProps {
  toolId: string
  name: string
  stagesLabel: string
  /** The workspace knows the tool, whether or not it works just now. */
  connected: boolean
  integrationStatus: IntegrationStatus
  tool: McpToolController
  session: TerminalSession
  /** Rises each time that the user asks for another token. */
  rotateSignal: number
}

export type McpPanelProps = McpSetupProps & { status: ConnectorStatus }
