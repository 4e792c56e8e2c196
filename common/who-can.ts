// Who can do a stage's work here and now, and if nobody, what is missing and the one click that mends it. Main process and
// screens ask alike, so what is said before a click is what happens after it.

import type { IntegrationStatus } from './tools'

/** The agents that take turns of any stage. */
export type AgentEngine = 'claude_code' | 'opencode' | 'gemini'

/** How a tool stands for whoever sits at this computer. What isn't known holds nobody up. */
export interface ToolHere {
  /** In the workspace; null: the service doesn't say. */
  status: IntegrationStatus | null
  /** Its program, application or commands are on this computer. Missing: it needs none, or nobody has looked. */
  installed?: boolean
  /** Until when its subscription is over its usage limit. */
  limitedUntil?: string
  /** What there are models for. */
  models?: { chat?: boolean; images?: boolean }
}

export type ToolsHere = ReadonlyMap<string, ToolHere>

/** What keeps a tool from its work. */
export interface Lack {
  toolId: string
  why: 'not_connected' | 'not_installed' | 'over_limit' | 'no_chat'
  until?: string
}

export interface AgentPick {
  engine: AgentEngine
  /** On the platform's models in place of the user's own subscription. */
  plovin?: boolean
  /** Why it isn't the agent that they would expect. */
  insteadOf?: Lack
}

/** Also while nobody knows. */
export const isConnected = (status: IntegrationStatus | null): boolean =>
  status === null || status === 'connected' || status === 'token_expiring'

/** Why a stage that asks for Gemini doesn’t get it. */
function lackOfGemini(here: ToolsHere): Lack | null {
  const { status = null, installed, limitedUntil } = here.get('gemini') ?? {}
  if (limitedUntil) return { toolId: 'gemini', why: 'over_limit', until: limitedUntil }
  if (!installed) return { toolId: 'gemini', why: 'not_installed' }
  return isConnected(status) ? null : { toolId: 'gemini', why: 'not_connected' }
}

/** Whoever has connected Claude Code means it, and hears from itself that it is missing on this computer. */
function lackOfClaude(here: ToolsHere): Lack | null {
  const { status = null, installed, limitedUntil } = here.get('claude_code') ?? {}
  if (!isConnected(status)) return { toolId: 'claude_code', why: 'not_connected' }
  if (!status && !installed) return { toolId: 'claude_code', why: 'not_installed' }
  return limitedUntil ? { toolId: 'claude_code', why: 'over_limit', until: limitedUntil } : null
}

/** The agent of a new conversation in a stage with these tools. */
export function agentFor(tools: readonly string[], here: ToolsHere): AgentPick {
  const hasOpenCode = here.get('opencode')?.installed === true
  if (!tools.includes('claude_code')) {
    if (tools.includes('gemini')) {
      const insteadOf = lackOfGemini(here)
      if (!insteadOf) return { engine: 'gemini' }
      if (insteadOf.why === 'over_limit' && hasOpenCode) return { engine: 'opencode', insteadOf }
      const others = tools.filter(tool => tool !== 'gemini')
      return { ...agentFor(others, here), insteadOf }
    }
    if (tools.includes('opencode')) return { engine: 'opencode' }
  }
  const insteadOf = lackOfClaude(here)
  if (!insteadOf) return { engine: 'claude_code' }
  const hasClaude = insteadOf.why === 'over_limit' || here.get('claude_code')?.installed
  return hasOpenCode || !hasClaude
    ? { engine: 'opencode', insteadOf }
    : { engine: 'claude_code', plovin: true, insteadOf }
}
