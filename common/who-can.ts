// Who can do a stage's work here and now, and if nobody, what is missing and the one click that mends it. Main process and
// screens ask alike, so what is said before a click is what happens after it.

import { kindOf, type StageKind, type StageMode, traitsOf } from './stage-kinds'
import { formatReset } from './times'
import { type IntegrationStatus, isForNotices, needsAttention, toolName } from './tools'
import { inIntegrations, type WayOn } from './way-on'

/** The agents that take turns of any stage. */
const AGENTS = ['claude_code', 'opencode', 'gemini'] as const
export type AgentEngine = (typeof AGENTS)[number]

/** How a tool stands for whoever sits at this computer. What isn't known holds nobody up. */
export interface ToolHere {
  /** In the workspace; null: the service doesn't say. */
  status: IntegrationStatus | null
  /** The tool's program or application is on this computer. Missing: it needs none, or nobody has looked. */
  installed?: boolean
  /** Only for the VASK commands: the agents that have them, or get them when a stage begins. */
  worksIn?: readonly AgentEngine[]
  /** The tool has said so itself, and nothing since then speaks against it. */
  signedOut?: boolean
  /** Until when its subscription is over its usage limit. */
  limitedUntil?: string
  /** What there are models for. */
  models?: { chat?: boolean; images?: boolean }
}

export type ToolsHere = ReadonlyMap<string, ToolHere>

/** What keeps a tool from its work. */
export interface Lack {
  toolId: string
  why: 'not_connected' | 'not_installed' | 'signed_out' | 'over_limit' | 'no_chat' | 'no_images'
  until?: string
  /** The agent that is missing the VASK commands. */
  agent?: AgentEngine
}

export interface AgentPick {
  engine: AgentEngine
  /** On the platform's models in place of the user's own subscription. */
  plovin?: boolean
  /** Why it isn't the agent that they would expect. */
  insteadOf?: Lack
}

/** True for null, too: as long as the service doesn't say, nobody is held up. */
export const isConnected = (status: IntegrationStatus | null): boolean =>
  status === null || status === 'connected' || status === 'token_expiring'

/** Why a stage that asks for Gemini doesn’t get it. */
function lackOfGemini(here: ToolsHere): Lack | null {
  const { status = null, installed, limitedUntil } = here.get('gemini') ?? {}
  if (limitedUntil) return { toolId: 'gemini', why: 'over_limit', until: limitedUntil }
  if (installed === false) return { toolId: 'gemini', why: 'not_installed' }
  return isConnected(status) ? null : { toolId: 'gemini', why: 'not_connected' }
}

/**
 * A colleague may have connected Claude Code, and its program is missing here. Where nobody can stand in for it, it is chosen all the
 * same, and says so itself.
 */
function lackOfClaude(here: ToolsHere, hasOpenCode: boolean): Lack | null {
  const { status = null, installed, limitedUntil } = here.get('claude_code') ?? {}
  if (!isConnected(status)) return { toolId: 'claude_code', why: 'not_connected' }
  if (installed === false && (hasOpenCode || !status)) return { toolId: 'claude_code', why: 'not_installed' }
  return limitedUntil ? { toolId: 'claude_code', why: 'over_limit', until: limitedUntil } : null
}

/** The agent of a new conversation in a stage with these tools. */
export function agentFor(tools: readonly string[], here: ToolsHere): AgentPick {
  const openCode = here.get('opencode')
  const hasOpenCode = openCode?.installed ?? (openCode?.status ? isConnected(openCode.status) : false)
  if (tools.includes('claude_code')) return claudeOrStandIn(here, hasOpenCode)

  if (tools.includes('gemini')) {
    const insteadOf = lackOfGemini(here)
    if (!insteadOf) return { engine: 'gemini' }
    if (insteadOf.why === 'over_limit' && hasOpenCode) return { engine: 'opencode', insteadOf }
    const others = tools.filter(tool => tool !== 'gemini')
    return { ...agentFor(others, here), insteadOf }
  }
  // A stage that names no agent gets Claude Code.
  return tools.includes('opencode') ? { engine: 'opencode' } : claudeOrStandIn(here, hasOpenCode)
}

/** OpenCode stands in for Claude Code. Where only Claude Code is installed, it works on the platform's models itself. */
function claudeOrStandIn(here: ToolsHere, hasOpenCode: boolean): AgentPick {
  const insteadOf = lackOfClaude(here, hasOpenCode)
  if (!insteadOf) return { engine: 'claude_code' }
  const hasClaude = insteadOf.why === 'over_limit' || here.get('claude_code')?.installed !== false
  return hasOpenCode || !hasClaude
    ? { engine: 'opencode', insteadOf }
    : { engine: 'claude_code', plovin: true, insteadOf }
}

/** Whom the stage’s screen speaks of: while nobody can do it, that is whom the stage asks for. */
export const workerOf = (tools: readonly string[], here: ToolsHere): AgentEngine =>
  awaitedAgent(agentFor(tools, here), here)

/** The agent that will do the work once it can be done. */
export function awaitedAgent(pick: AgentPick, here: ToolsHere): AgentEngine {
  const { engine, insteadOf } = pick
  const asked = AGENTS.find(agent => agent === insteadOf?.toolId)
  return asked && lackOf(pick, here) ? asked : engine
}

/** Why the picked agent can’t even begin. */
function lackOf({ engine, plovin }: AgentPick, here: ToolsHere): Lack | null {
  const { installed, signedOut, limitedUntil, models } = here.get(engine) ?? {}
  if (installed === false) return { toolId: engine, why: 'not_installed' }
  if (plovin || engine === 'opencode') {
    const gateway = plovin ? here.get('plovin_platform')?.models : models
    return gateway?.chat === false ? { toolId: plovin ? 'plovin_platform' : engine, why: 'no_chat' } : null
  }
  if (signedOut) return { toolId: engine, why: 'signed_out' }
  return limitedUntil ? { toolId: engine, why: 'over_limit', until: limitedUntil } : null
}

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

export interface StageAsked {
  number: number
  kind?: StageKind | null
  mode?: StageMode | null
  tools: readonly string[]
  /** For a visual identity: the user has a logo, and needs none drawn. */
  hasLogo?: boolean
}

export interface WhoCan {
  /** Null: the stage has no use for one. ChatGPT designs, and takes no other turns. */
  agent: AgentPick | 'chatgpt' | null
  /** Empty exactly when the stage can be done here and now. */
  lacks: readonly Lack[]
}

type Answer = (stage: StageAsked, here: ToolsHere) => WhoCan

/** What keeps the agent away that the stage asks for is what there is to mend: whoever stands in was nobody's wish. */
function byAgent({ tools }: StageAsked, here: ToolsHere): WhoCan & { agent: AgentPick } {
  const agent = agentFor(tools, here)
  const lack = lackOf(agent, here)
  return { agent, lacks: lack ? [agent.insteadOf ?? lack] : [] }
}

/** For stages that run without an agent, or go on without what is missing and say so. */
const byThemselves: Answer = () => ({ agent: null, lacks: [] })

const WORK: Readonly<Record<StageKind, Answer>> = {
  premise(stage, here) {
    const { agent, lacks } = byAgent(stage, here)
    const { worksIn } = here.get('vask') ?? {}
    const engine = awaitedAgent(agent, here)
    const hasCommands = !worksIn || worksIn.includes(engine)
    return {
      agent,
      lacks: hasCommands ? lacks : [...lacks, { toolId: 'vask', why: 'not_installed', agent: engine }],
    }
  },
  features: byAgent,
  visual_identity: designer,
  screen_flow(stage, here) {
    const agent = byAgent(stage, here)
    const isInFigma = stage.mode === 'import' && here.get('figma')?.installed !== false
    return isInFigma || here.get('pen_dev')?.installed !== false
      ? agent
      : { ...agent, lacks: [...agent.lacks, { toolId: 'pen_dev', why: 'not_installed' }] }
  },
  phase_breakdown: byAgent,
  implementation: byAgent,
  testing: byThemselves,
  deploy_test: byThemselves,
  validation: byAgent,
  deploy_production: byThemselves,
}

export function whoCan(stage: StageAsked, here: ToolsHere): WhoCan {
  const kind = kindOf(stage)
  const answer = kind ? WORK[kind] : byThemselves
  return answer(stage, here)
}

/** Those of its tools for which the stage has to wait until somebody mends them. Nobody waits for a message. */
export const blockingTools = (
  stage: Pick<StageAsked, 'number' | 'kind' | 'tools'>,
  statusOf: (toolId: string) => IntegrationStatus | null | undefined,
) =>
  (traitsOf(kindOf(stage))?.worksWithoutTools ? [] : stage.tools).flatMap(toolId => {
    const status = isForNotices(toolId) ? null : statusOf(toolId)
    return status && needsAttention(status) ? [{ toolId, name: toolName(toolId), status }] : []
  })

/** Why ChatGPT doesn’t design the visual identity. */
export function lackOfChatGpt(here: ToolsHere): Lack | null {
  const { status = null, installed, signedOut, limitedUntil } = here.get('chatgpt') ?? {}
  if (!isConnected(status)) return { toolId: 'chatgpt', why: 'not_connected' }
  if (installed === false) return { toolId: 'chatgpt', why: 'not_installed' }
  if (signedOut) return { toolId: 'chatgpt', why: 'signed_out' }
  return limitedUntil ? { toolId: 'chatgpt', why: 'over_limit', until: limitedUntil } : null
}

/** ChatGPT draws the logos itself; for all others the platform does, or ChatGPT takes the whole work. */
function designer(stage: StageAsked, here: ToolsHere): WhoCan {
  const { tools, mode, hasLogo = mode === 'brand_kit' } = stage
  const asksForChatGpt = tools.includes('chatgpt') || !tools.includes('claude_code')
  const isUndrawn = !hasLogo && here.get('plovin_platform')?.models?.images === false
  const withAgent = byAgent({ ...stage, tools: tools.filter(tool => tool !== 'gemini') }, here)
  if (!asksForChatGpt && !isUndrawn) return withAgent

  const chatGptLack = lackOfChatGpt(here)
  if (!chatGptLack) return { agent: 'chatgpt', lacks: [] }
  if (isUndrawn) {
    // An agent designs, and nobody draws the logos. ChatGPT could do both, so that is what the user is asked to mend.
    const isAway = chatGptLack.why === 'not_connected' || chatGptLack.why === 'not_installed'
    return { ...withAgent, lacks: [isAway ? { toolId: 'chatgpt', why: 'no_images' } : chatGptLack] }
  }
  return withAgent.lacks.length ? { ...withAgent, lacks: [chatGptLack] } : withAgent
}

// ── What is said of it ───────────────────────────────────────────────────────────────────────────────────────────

/** The one click that mends it. At a limit, a test there tells whether it is over, and another agent can be connected. */
export const mendOf = ({ toolId }: Lack): WayOn =>
  toolId === 'vask' ? { open: 'install', toolId } : inIntegrations(toolId)

/** What the button says that leads to the mending: "Sign in to ChatGPT". Null: no single thing there mends it. */
export function mendLabel({ toolId, why }: Lack): string | null {
  const name = toolName(toolId)
  switch (why) {
    case 'not_connected':
    case 'no_images':
      return `Connect ${name}`
    case 'not_installed':
      return `Set up ${name}`
    case 'signed_out':
      return `Sign in to ${name}`
    case 'over_limit':
    case 'no_chat':
      return null
  }
}

/** What has to come before the work can go on, as the beginning of a sentence: "Go on after Mar 5, 2:07 PM" */
export function firstStep(lack: Lack): string {
  const { toolId, why, until } = lack
  if (why === 'over_limit') {
    return `${until ? `Go on after ${formatReset(until)}` : 'Try again later'}, or connect another agent in Integrations`
  }
  return mendLabel(lack) ?? `Set up a chat model for ${toolName(toolId)}`
}

/** "To take over": Gemini may well be set up, but works only in stages that name it. */
const NOBODY_ELSE = 'nobody else here is set up to take over'

export function lackText({ toolId, why, until, agent }: Lack): string {
  const name = toolName(toolId)
  const limitEnd = until ? ` until ${formatReset(until)}` : ''
  switch (why) {
    case 'not_connected':
      return `${name} isn’t connected yet, and ${NOBODY_ELSE}.`
    case 'not_installed':
      return toolId === 'vask'
        ? // Gemini reads those of Claude Code.
          `The VASK commands aren’t installed in ${toolName(agent === 'opencode' ? agent : 'claude_code')}. Set up VASK in Integrations.`
        : `${name} isn’t installed here yet.`
    case 'signed_out':
      return `${name} isn’t signed in any more.`
    case 'over_limit':
      return `${name} is over its usage limit${limitEnd}, and ${NOBODY_ELSE}. ${until ? 'Go on after that' : 'Try again later'}, or connect another agent in Integrations.`
    case 'no_chat':
      return `${name} has no chat model here that calls tools.`
    case 'no_images':
      return 'The Plovin Platform has no model here that draws pictures, and the logos need one. Connect ChatGPT, upload a logo of your own, or ask whoever runs the server for an image model.'
  }
}
