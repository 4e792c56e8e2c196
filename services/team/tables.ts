// The tools that the workspace has connected.

import type { Generated } from 'kysely'
import type { ConnectionType, IntegrationCall, IntegrationStatus } from '../../main/integrations/records'

export interface TeamTables {
  integrations: {
    workspace_id: string
    tool_id: string
    status: IntegrationStatus
    connection_type: ConnectionType
    token_expiry: string | null
    /** JSON: label to text. */
    config: string
    last_used_at: string | null
  }
  /** What was done with a tool, connection checks included: they may come before the tool has a record. */
  integration_calls: {
    serial: Generated<number>
    workspace_id: string
    tool_id: string
    operation: IntegrationCall['operation']
    ok: 0 | 1
    latency_ms: number | null
    message: string | null
    at: string
  }
}
