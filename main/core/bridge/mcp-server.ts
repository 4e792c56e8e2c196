// The application's own MCP server, through which outside clients read and drive projects.

import type { McpActivity, McpServerPrefs, McpServerStatus } from '../../mcp-support/records'
import type { Result } from '../result'
import { ask, channels } from './operations'

export const McpServerChannels = channels('mcp-server:', {
  get: ask<() => McpServerStatus>(),
  set: ask<(patch?: Partial<McpServerPrefs>) => Result<McpServerStatus>>(),
  regenerateToken: ask<() => Result<McpServerStatus>>(),
  activity: ask<() => McpActivity[]>(),
})

export const DEFAULT_MCP_PREFS: Readonly<McpServerPrefs> = {
  enabled: false,
  port: 47_821,
  allowApprovals: true,
}
