// What the workspace knows of a tool: how it is reached, and how its last test went.

import type { ConnectionType, IntegrationStatus } from '../../common/tools'
import type { ToolHere } from '../../common/who-can'

export type { ConnectionType, IntegrationStatus }

export interface IntegrationRecord {
  toolId: string
  name: string
  status: IntegrationStatus
  connectionType: ConnectionType
  tokenExpiry: string | null
  /** What the last passing test showed, by label. */
  config: Record<string, string>
  lastUsedAt: string | null
  /** The newest first. */
  recentCalls: IntegrationCall[]
}

/** With how the tool stands on this computer, which the workspace doesn't know. */
export interface ListedIntegration extends IntegrationRecord {
  here?: ToolHere
}

export interface IntegrationCall {
  operation: 'upsert' | 'patch' | 'connection_check' | 'disconnect'
  ok: boolean
  at: string
}

export interface ConnectionCheck {
  id: string
  ok: boolean
  latencyMs: number | null
  message: string
  at: string
}
