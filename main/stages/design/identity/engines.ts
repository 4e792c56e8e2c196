// Who designs the visual identity: ChatGPT, which draws the marks as well, or one of the coding agents.

import { isConnected } from '../../../../common/who-can'
import {
  AGENT_PRODUCT,
  type AgentChoice,
  agentsHere,
  codexAvailable,
  codexSignedIn,
  isHarnessLimited,
  resolveAgent,
} from '../../../agents'
import type { Env } from '../../../core/platform'
import type { Stage } from '../../../session/records'
import type { StageRecord } from '../../common/record'
import { canDraw } from './drawing'
import type { IdentityEngine } from './records'

export interface EngineChoice {
  engine: IdentityEngine
  /** Null: ChatGPT. */
  agent: AgentChoice | null
  /** Why it isn't who the stage asks for. */
  note: string | null
}

export const ENGINE_PRODUCT: Readonly<Record<IdentityEngine, string>> = {
  ...AGENT_PRODUCT,
  chatgpt: 'ChatGPT',
}

/** Whom the stage asks for. */
export const preferredEngine = ({ tools }: Pick<Stage, 'tools'>): IdentityEngine =>
  tools.includes('claude_code') && !tools.includes('chatgpt') ? 'claude_code' : 'chatgpt'

/**
 * `draws`: the turn needs marks, which ChatGPT draws itself and every other agent leaves to the platform. `platformDraws`: false
 * where it was asked in vain.
 */
export async function resolveEngine(
  { stage }: Pick<StageRecord, 'stage'>,
  env: Env,
  { draws, platformDraws }: { draws: boolean; platformDraws?: boolean },
): Promise<EngineChoice> {
  const asksForChatGpt = preferredEngine(stage) === 'chatgpt'
  const why = asksForChatGpt ? await withoutChatGpt(env) : null
  if (asksForChatGpt && !why) return { engine: 'chatgpt', agent: null, note: null }
  if (!asksForChatGpt && draws && !(platformDraws ?? (await canDraw()).ok) && !(await withoutChatGpt(env)))
    return { engine: 'chatgpt', agent: null, note: 'The Plovin Platform can’t draw here — using ChatGPT.' }
  const agent = await resolveAgent(
    env,
    stage.tools.filter(tool => tool !== 'gemini'),
  )
  const engine = agent.engine === 'opencode' ? 'opencode' : 'claude_code'
  const reason = why ?? agent.why
  const note = reason ? `${reason} — using ${ENGINE_PRODUCT[engine]} + Plovin Platform images.` : null
  return { engine, agent, note }
}

/** Null: nothing speaks against it. */
async function withoutChatGpt(env: Env): Promise<string | null> {
  const [here, bin] = await Promise.all([agentsHere(env), codexAvailable(env)])
  if (!isConnected(here.get('chatgpt')?.status ?? null)) return 'ChatGPT isn’t connected in Integrations'
  if (!bin) return 'ChatGPT (Codex CLI) isn’t installed'
  if (!(await codexSignedIn(bin, env))) return 'ChatGPT isn’t signed in'
  return isHarnessLimited('chatgpt') ? 'ChatGPT hit its usage limit' : null
}
