// The workspace's records of its tools, as the services keep them: whether each is connected, and how its last tests went.

import type { ConnectionType, IntegrationStatus } from '../../common/tools'
import type { ToolHere } from '../../common/who-can'

export type { ConnectionType, IntegrationStatus }

export interface IntegrationRecord {
  toolId: string
  name: string
  status: IntegrationStatus
  connectionType: ConnectionType
  tokenExpiry: string | null
  /** The rows of the tool's card, by their labels, as the last successful test has found them. */
  config: Record<string, string>
  lastUsedAt: string | null
  /** The newest first. */
  recentCalls: IntegrationCall[]
}

/** A record with the state of the tool on this computer, which the services don't know. */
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
