// The application's own MCP server, through which outside clients read and drive projects.

import type { McpActivity, McpServerPrefs, McpServerStatus } from '../../mcp-support/records'
import type { Result } from '../result'

export const McpServerChannels = {
  get: 'mcp-server:get',
  set: 'mcp-server:set',
  regenerateToken: 'mcp-server:regenerate-token',
  activity: 'mcp-server:activity',
} as const

export const DEFAULT_MCP_PREFS: Readonly<McpServerPrefs> = {
  enabled: false,
  port: 47_821,
  allowApprovals: true,
}

export interface McpServerRequests {
  'mcp-server:get': () => McpServerStatus
  'mcp-server:set': (patch?: Partial<McpServerPrefs>) => Result<McpServerStatus>
  'mcp-server:regenerate-token': () => Result<McpServerStatus>
  'mcp-server:activity': () => McpActivity[]
}
