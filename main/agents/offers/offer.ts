// What an integration offers to a turn: an MCP server, what may be used of it, and how the agent is to use it.

import type { Env } from '../../core/platform'
import { ok, type Result } from '../../core/result'
import type { Project } from '../../session/records'
import type { McpServer } from '../program/mcp-servers'

export type TurnPurpose = 'spec' | 'plan' | 'task' | 'fix'

export interface IntegrationOffer {
  toolId: string
  name: string
  server: McpServer
  /** Names of tools as in the options of a turn: "mcp__figma__get_screenshot". */
  allowed: readonly string[]
  blocked: readonly string[]
  instructions: string
}

export interface OfferContext {
  project: Pick<Project, 'id'>
  /** The checkout's folder. */
  cwd: string
  env: Env
  purpose: TurnPurpose
  /** A temporary folder for this turn alone. It is created by the first call. */
  scratch(): Promise<string>
  /** Has `cleanUp` called when the turn is over. */
  defer(cleanUp: () => unknown): void
}

/** A failure's message goes on after "Figma left out: ", so it has no full stop. */
export type Offered = Promise<Result<IntegrationOffer>>

export const mcpTools = (server: string, tools: readonly string[]): string[] =>
  tools.map(tool => `mcp__${server}__${tool}`)

export const offer = (
  toolId: string,
  name: string,
  parts: Pick<IntegrationOffer, 'server' | 'allowed' | 'blocked'> & { instructions: readonly string[] },
): Result<IntegrationOffer> => ok({ toolId, name, ...parts, instructions: parts.instructions.join('\n') })
