// What other areas do for the turns of agents, and the services that users bring along. They are built on this one, so they
// hand it in when the application starts.

import type { HarnessFallback } from '../../common/agent-lines'
import type { SshHost } from '../../common/connections'
import type { DeploySetup } from '../../common/deploy-setup'
import type { McpRelay, RelayOptions } from '../connectors/obsidian/relay'
import type { Vault } from '../connectors/obsidian/vault'
import type { Env } from '../core/platform'
import { fail, type Result } from '../core/result'

export interface Neighbours {
  /** The user's notes; the failure's message is a reason without a full stop. */
  reachVault(): Promise<Result<Vault>>
  startRelay(options: RelayOptions): Promise<McpRelay>
  ssh(
    host: SshHost,
    command: string,
    env: Env,
    options: { timeoutMs: number },
  ): Promise<{ code: number | null; stdout: string }>

  /** How the project is deployed to its test environment; null until that is set up. */
  deploySetup(projectId: string): Promise<DeploySetup | null>
  testHost(): Promise<SshHost | null>
  proxyLogin(): Promise<{ url: string } | null>
  envExample(folder: string): Promise<{ file: string; keys: readonly string[] } | null>

  /** The AI teammate that a run belongs to. */
  teammateForRun(runId: string): Promise<Teammate | null>
  /** Keeps the notice in the user's inbox. False: they don't want to hear of such things. */
  recordFallback(notice: HarnessFallback): boolean
}

export type { DeploySetup }

export interface Teammate {
  id: string
  prompt: string
  skills: readonly { name: string; body: string }[]
}

const areas: Neighbours = {
  reachVault: async () => fail('not_available', 'it isn’t available yet'),
  startRelay: async () => Promise.reject(new Error('There is no relay yet.')),
  ssh: async () => ({ code: null, stdout: '' }),
  deploySetup: async () => null,
  testHost: async () => null,
  proxyLogin: async () => null,
  envExample: async () => null,
  teammateForRun: async () => null,
  recordFallback: () => true,
}

export const handInToAgents = (parts: Partial<Neighbours>): void => void Object.assign(areas, parts)

export const neighbours = (): Readonly<Neighbours> => areas
