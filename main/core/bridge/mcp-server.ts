// The application's own MCP server, through which outside clients read and drive projects.

import type { Result } from '../result'

export const McpServerChannels = {
  get: 'mcp-server:get',
  set: 'mcp-server:set',
  regenerateToken: 'mcp-server:regenerate-token',
  activity: 'mcp-server:activity',
} as const

type McpServerStatus = unknown
type McpActivity = unknown

export interface McpServerRequests {
  'mcp-server:get': () => McpServerStatus
  'mcp-server:set': (patch: unknown) => Result<McpServerStatus>
  'mcp-server:regenerate-token': () => Result<McpServerStatus>
  'mcp-server:activity': () => McpActivity[]
}
