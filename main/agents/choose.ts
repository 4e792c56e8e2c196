// Which agent runs a turn: the one that the conversation belongs to, the one that the stage asks for, or the one that the
// user has; and who stands in while a subscription is over its limit.

import { TOOL_NAMES } from '../../common/tools'
import { isOpenCodeSession } from '../core/bridge/agent-labels'
import { type Env, OS } from '../core/platform'
import { which } from '../core/process'
import { adapterFor, cleanEnv } from '../integrations'
import { connectedTools } from './connected-tools'
import { geminiAvailable } from './gemini/run'
import { formatHarnessLimitUntil, isHarnessLimited } from './limits/memory'
import { harnessSkipReason, skipLimitedClaude, stillLimited } from './limits/words'
import { primaryProvider } from './neighbours'
import { openCodeAvailable } from './opencode/run'
import { isGeminiModel, isPlovinClaudeModel, runsOn } from './products'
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
  if (isGeminiModel(lastModel))
    return isHarnessLimited('gemini') ? resolveAgent(env, tools) : { engine: 'gemini', reason: null }
  const plovin = isPlovinClaudeModel(lastModel)
  if (!plovin && isHarnessLimited('claude_code')) return resolveAgent(env, tools)
  return { engine: 'claude_code', reason: null, plovin }
}

/**
 * For what a person asks beside the pipeline. Somebody has taken Claude Code out of the pipeline, for everybody: it is still the
 * person's own where they are signed in.
 */
export async function ownAgent(sessionId: string | null, env: Env): Promise<AgentChoice> {
  const choice = await chooseAgent(sessionId, env)
  if (choice.missing?.toolId !== 'claude_code') return choice
  const claude = await adapterFor('claude_code')?.detect(env)
  return claude?.auth.state === 'signed_in' ? { engine: 'claude_code', reason: null } : choice
}

/** For a new conversation. */
export async function resolveAgent(env: Env, tools: readonly string[] = []): Promise<AgentChoice> {
  if (!tools.includes('claude_code')) {
    if (tools.includes('gemini')) return resolveGemini(env, tools)
    if (tools.includes('opencode')) return { engine: 'opencode', reason: null }
  }
  return resolveDefault(env, await connectedTools())
}

async function resolveGemini(env: Env, tools: readonly string[]): Promise<AgentChoice> {
  const instead = async (why: string, missing?: AgentChoice['missing']): Promise<AgentChoice> => {
    const choice = await resolveAgent(
      env,
      tools.filter(tool => tool !== 'gemini'),
    )
    return { ...choice, missing, ...because(why, `using ${runsOn(choice, primaryProvider())}.`) }
  }
  if (isHarnessLimited('gemini')) {
    const until = formatHarnessLimitUntil('gemini')
    if (!(await openCodeAvailable(env))) return instead(stillLimited('Gemini', until))
    const reason = harnessSkipReason('Gemini', 'opencode', until, undefined, primaryProvider())
    return { engine: 'opencode', via: 'opencode', reason, why: stillLimited('Gemini', until) }
  }
  const [connected, bin] = await Promise.all([connectedTools(), geminiAvailable(env)])
  if (!bin) return instead(`Gemini CLI isn’t installed on ${OS.thisDevice}`)
  if (connected && !connected.has('gemini'))
    return instead('Gemini isn’t connected in Integrations', { toolId: 'gemini', name: 'Gemini' })
  return { engine: 'gemini', reason: null }
}

async function resolveDefault(env: Env, connected: ReadonlySet<string> | null): Promise<AgentChoice> {
  const [openCode, claude] = await Promise.all([openCodeAvailable(env), which('claude', cleanEnv(env))])
  const primary = primaryProvider()
  const onOpenCode = (why: string): AgentChoice => ({
    engine: 'opencode',
    ...because(why, `using OpenCode on ${TOOL_NAMES[primary]} models.`),
  })
  if (connected ? connected.has('claude_code') : claude) {
    return isHarnessLimited('claude_code')
      ? skipLimitedClaude(openCode !== null, primary)
      : { engine: 'claude_code', reason: null }
  }
  if (!connected) return onOpenCode('Claude Code isn’t installed')
  const why = 'Claude Code isn’t connected in Integrations'
  const missing = { toolId: 'claude_code', name: 'Claude Code' }
  if (openCode || !claude) return { ...onOpenCode(why), missing }
  const instead = because(why, 'using Claude Code on Plovin Platform models.')
  return { engine: 'claude_code', plovin: true, missing, ...instead }
}

const because = (why: string, goesOn: string) => ({ why, reason: `${why} — ${goesOn}` })

/** A turn that has failed may have left its conversation in any state. */
export const resumeSession = (sessionId: string | null, lastTurnOk?: boolean): string | null =>
  lastTurnOk === false ? null : sessionId
