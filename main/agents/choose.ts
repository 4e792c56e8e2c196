// Which agent runs a turn: the one that the conversation belongs to, or whom the stage gets here; and what the user is told
// when it isn't whom they would expect.

import { type AgentPick, agentFor } from '../../common/who-can'
import { isOpenCodeSession } from '../core/bridge/agent-labels'
import type { Env } from '../core/platform'
import { which } from '../core/process'
import { adapterFor } from '../integrations'
import { isHarnessLimited } from './limits/memory'
import { insteadReason, whyInstead } from './limits/words'
import { isGeminiModel, isPlovinClaudeModel } from './products'
import { agentsHere } from './tools-here'
import type { AgentChoice } from './turn'

/** `tools` are ids of the stage's integrations; `lastModel` is the conversation's, as people are shown it. */
export async function chooseAgent(
  sessionId: string | null,
  env: Env,
  tools: readonly string[] = [],
  lastModel?: string | null,
): Promise<AgentChoice> {
  if (!sessionId) return resolveAgent(env, tools)
  if (isOpenCodeSession(sessionId)) return { engine: 'opencode', reason: null }
  // The id tells only of OpenCode that the conversation is its own. Of the others, the model does.
  if (isGeminiModel(lastModel)) {
    return isHarnessLimited('gemini') ? resolveAgent(env, tools) : { engine: 'gemini', reason: null }
  }
  // A colleague may have begun the conversation on their computer, and this one lacks the program.
  if (!(await which('claude', env))) return resolveAgent(env, tools)
  // On the platform's models, Claude Code doesn't use the user's own subscription, nor its limit.
  const isOnPlatform = isPlovinClaudeModel(lastModel)
  if (!isOnPlatform && isHarnessLimited('claude_code')) return resolveAgent(env, tools)
  return { engine: 'claude_code', reason: null, plovin: isOnPlatform }
}

/**
 * For what a person asks beside the pipeline. Where the workspace doesn't have Claude Code as connected, it is still the person's own, and
 * answers them as long as they are signed in.
 */
export async function ownAgent(sessionId: string | null, env: Env): Promise<AgentChoice> {
  const choice = await chooseAgent(sessionId, env)
  const { toolId, why } = choice.insteadOf ?? {}
  if (toolId !== 'claude_code' || why !== 'not_connected') return choice
  const claude = await adapterFor('claude_code')?.detect(env)
  return claude?.auth.state === 'signed_in' ? { engine: 'claude_code', reason: null } : choice
}

/** The agent of a new conversation. */
export const resolveAgent = async (env: Env, tools: readonly string[] = []): Promise<AgentChoice> =>
  choiceOf(agentFor(tools, await agentsHere(env)))

/** The picked agent, with what the user is told when it isn't whom they would expect. */
export function choiceOf(pick: AgentPick): AgentChoice {
  const { engine, insteadOf } = pick
  if (!insteadOf) return { ...pick, reason: null }
  const via = insteadOf.why === 'over_limit' ? viaOf(engine, insteadOf.toolId) : undefined
  return {
    ...pick,
    ...(via && { via }),
    why: whyInstead(insteadOf),
    reason: insteadReason(pick, insteadOf, via),
  }
}

const viaOf = (engine: AgentPick['engine'], limited: string): AgentChoice['via'] => {
  if (engine === 'opencode') return 'opencode'
  if (engine === limited) return 'same_agent'
  return undefined
}

/** The conversation to go on with. None after a failed turn, which may have left it in any state. */
export const resumeSession = (sessionId: string | null, lastTurnOk?: boolean): string | null =>
  lastTurnOk === false ? null : sessionId
