// Repository providers that are connected over their hosted MCP server.

import type { GitHubRepository } from '../../git/github'
import type { CodeHostState, StartedCodeHostConnection } from '../../integrations/answers'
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

export interface McpRequests {
  'mcp:list-providers': () => Result<CodeHostState[]>
  'mcp:list-repositories': (provider: string) => Result<GitHubRepository[]>
  /** The repository as "owner/name", or by its address. */
  'mcp:list-branches': (provider: string, repository: string) => Result<string[]>
  /** Opens the page on which the user enters the code. */
  'mcp:start-connect': (provider: string) => Result<StartedCodeHostConnection>
  /** Answers when the user has decided there, or canceled. */
  'mcp:finish-connect': (provider: string) => Result<CodeHostState>
  'mcp:cancel-connect': (provider: string) => void
  'mcp:disconnect-provider': (provider: string) => Result<CodeHostState>
}
