// Repository providers that are connected over their hosted MCP server.

import type { Result } from '../result'

export const McpChannels = {
  listProviders: 'mcp:list-providers',
  listRepositories: 'mcp:list-repositories',
  listBranches: 'mcp:list-branches',
  startConnect: 'mcp:start-connect',
  finishConnect: 'mcp:finish-connect',
  cancelConnect: 'mcp:cancel-connect',
  disconnectProvider: 'mcp:disconnect-provider',
} as const

type ProviderState = unknown

export interface McpRequests {
  'mcp:list-providers': () => Result<ProviderState[]>
  'mcp:list-repositories': (provider: string) => Result<unknown[]>
  'mcp:list-branches': (provider: string, repository: string) => Result<string[]>
  'mcp:start-connect': (provider: string) => Result<unknown>
  'mcp:finish-connect': (provider: string) => Result<ProviderState>
  'mcp:cancel-connect': (provider: string) => void
  'mcp:disconnect-provider': (provider: string) => Result<ProviderState>
}
