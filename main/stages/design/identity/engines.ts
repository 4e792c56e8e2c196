// Chooses who designs the visual identity: ChatGPT, which draws the marks as well, or a coding agent, whose marks the Plovin
// Platform draws.

import { type Lack, lackOfChatGpt, whoCan } from '../../../../common/who-can'
import {
  AGENT_PRODUCT,
  type AgentChoice,
  agentsHere,
  choiceOf,
  codexAvailable,
  codexSignedIn,
  noteAccount,
} from '../../../agents'
import type { Env } from '../../../core/platform'
import type { Stage } from '../../../session/records'
import type { StageRecord } from '../../common/record'
import { checkImageModels } from './drawing'
import type { IdentityEngine } from './records'

export interface EngineChoice {
  engine: IdentityEngine
  /** The coding agent. Null: ChatGPT, which isn't one. */
  agent: AgentChoice | null
  /** Why somebody else works than the stage's settings ask for. Null: nobody else does. */
  note: string | null
}

export const ENGINE_PRODUCT: Readonly<Record<IdentityEngine, string>> = {
  ...AGENT_PRODUCT,
  chatgpt: 'ChatGPT',
}

/** Whom the stage's settings ask for. */
export const preferredEngine = ({ tools }: Pick<Stage, 'tools'>): IdentityEngine =>
  tools.includes('claude_code') && !tools.includes('chatgpt') ? 'claude_code' : 'chatgpt'

/**
 * `draws`: the turn needs marks, which ChatGPT draws itself and every other agent leaves to the platform. `platformDraws`: whether it
 * can, where that is known already.
 */
export async function resolveEngine(
  { stage }: Pick<StageRecord, 'stage'>,
  env: Env,
  { draws, platformDraws }: { draws: boolean; platformDraws?: boolean },
): Promise<EngineChoice> {
  const asksForChatGpt = preferredEngine(stage) === 'chatgpt'
  const agentFacts = new Map(await agentsHere(env))

  // Whether the platform can draw. It is only asked when the stage wants an agent, and marks are needed. Otherwise it is taken to be
  // able to.
  const images = asksForChatGpt || !draws || (platformDraws ?? (await checkImageModels()).ok)
  agentFacts.set('plovin_platform', { ...agentFacts.get('plovin_platform')!, models: { images } })

  // A program has to be started to learn whether somebody is signed in to ChatGPT. So that comes last, and only when ChatGPT
  // would get the work.
  const chatGpt = { ...agentFacts.get('chatgpt')!, signedOut: false }
  agentFacts.set('chatgpt', chatGpt)
  if ((asksForChatGpt || !images) && !lackOfChatGpt(agentFacts)) {
    chatGpt.signedOut = !(await isSignedIn(env))
    noteAccount('chatgpt', { isSignedIn: !chatGpt.signedOut })
  }

  // `hasLogo`: nobody has to draw marks.
  const { agent } = whoCan({ ...stage, hasLogo: !draws }, agentFacts)
  if (agent === 'chatgpt') {
    const note = asksForChatGpt ? null : 'The Plovin Platform can’t draw here — using ChatGPT.'
    return { engine: 'chatgpt', agent: null, note }
  }

  const choice = choiceOf(agent!)
  const engine = choice.engine === 'opencode' ? 'opencode' : 'claude_code'
  const lack = asksForChatGpt ? lackOfChatGpt(agentFacts) : null
  const reason = lack ? WITHOUT_CHATGPT[lack.why] : choice.why
  const note = reason ? `${reason} — using ${ENGINE_PRODUCT[engine]} + Plovin Platform images.` : null
  return { engine, agent: choice, note }
}

async function isSignedIn(env: Env): Promise<boolean> {
  const bin = await codexAvailable(env)
  return bin !== null && codexSignedIn(bin, env)
}

const WITHOUT_CHATGPT: Partial<Record<Lack['why'], string>> = {
  not_connected: 'ChatGPT isn’t connected in Integrations',
  not_installed: 'ChatGPT (Codex CLI) isn’t installed',
  signed_out: 'ChatGPT isn’t signed in',
  over_limit: 'ChatGPT hit its usage limit',
}
