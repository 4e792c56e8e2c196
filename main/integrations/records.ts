// What the workspace knows of a tool: how it is reached, and how its last test went.

import type { ConnectionType, IntegrationStatus } from '../../common/tools'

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
