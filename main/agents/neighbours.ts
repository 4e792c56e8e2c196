// Functions of other areas that the turns of agents need. The stages and the team import this area, so it can't import them: they
// hand their functions in when the application starts. Those of the connectors come in the same way, and tests replace them.

import type { HarnessFallback } from '../../common/agent-lines'
import type { SshHost } from '../../common/connections'
import type { DeploySetup } from '../../common/deploy-setup'
import type { McpRelay, RelayOptions } from '../connectors/obsidian/relay'
import type { Vault } from '../connectors/obsidian/vault'
import type { Env } from '../core/platform'
import { fail, type Result } from '../core/result'

export interface Neighbours {
  /** The user's notes in Obsidian. The failure's message is a reason without a full stop. */
  reachVault(): Promise<Result<Vault>>
  /** Lets an agent call some tools of an MCP server for one turn, without getting the server's key. */
  startRelay(options: RelayOptions): Promise<McpRelay>
  /** Runs a command on a host. A `code` of null: it was cut off, or never ran. */
  ssh(
    host: SshHost,
    command: string,
    env: Env,
    options: { timeoutMs: number },
  ): Promise<{ code: number | null; stdout: string }>

  /** How the project is deployed to its test environment; null until that is set up. */
  deploySetup(projectId: string): Promise<DeploySetup | null>
  /** The user's own host that the product is tested on. Null: none is set up. */
  testHost(): Promise<SshHost | null>
  /** Where the reverse proxy in front of the test host is managed. Null: none is connected. */
  proxyLogin(): Promise<{ url: string } | null>
  /** The product's example of its settings, as ".env.example", with the names of the variables in it. */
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

/** These stand in for the areas until they have handed in their own functions. */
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
