// Repository providers that are connected over their hosted MCP server.

import type { GitHubRepository } from '../../git/github'
import type { CodeHostState, StartedCodeHostConnection } from '../../integrations/answers'
import type { Result } from '../result'
import { ask, channels } from './operations'

export const McpChannels = channels('mcp:', {
  listProviders: ask<() => Result<CodeHostState[]>>(),
  listRepositories: ask<(provider: string) => Result<GitHubRepository[]>>(),
  /** `repository` is "owner/name" or an address. */
  listBranches: ask<(provider: string, repository: string) => Result<string[]>>(),
  /** Opens the page on which the user enters the code. Nothing is opened while the access from before still works. */
  startConnect: ask<(provider: string) => Result<StartedCodeHostConnection>>(),
  /** Answers when the user has decided there, or canceled. */
  finishConnect: ask<(provider: string) => Result<CodeHostState>>(),
  cancelConnect: ask<(provider: string) => void>(),
  disconnectProvider: ask<(provider: string) => Result<CodeHostState>>(),
})
