// The one way to run a turn of an AI coding agent, for every stage, review and teammate.

import { someOf } from '../../common/texts'
import { isTool } from '../../common/tools'
import { providerPlan } from '../connectors/ollama/turns'
import { isOpenCodeSession } from '../core/bridge/agent-labels'
import { messageOf } from '../core/result'
import { linksOut } from '../git'
import { used } from '../integrations'
import { recordTurn, type TurnLog, turnLog } from '../pipeline'
import { withCause } from './cause'
import { chooseAgent } from './choose'
import { runClaudePlovinTurn } from './claude/platform'
import { runClaudeTurn } from './claude/run'
import { runGeminiTurn } from './gemini/run'
import { continueOnHarness } from './limits/fallback'
import { isHarnessLimited, rememberHarnessLimit } from './limits/memory'
import { noteSignIn } from './limits/signed-out'
import { neighbours, type Teammate } from './neighbours'
import { notedOnceItRuns } from './notes'
import { runOpenCodeTurn } from './opencode/run'
import { AGENT_PRODUCT, type LimitedProduct } from './products'
import {
  type AgentChoice,
  type AgentTurnOptions,
  type AgentTurnResult,
  beginAnew,
  type TurnOptions,
  type TurnResult,
} from './turn'

/** Rejects only with what one of the listeners has thrown; a turn that fails is a result. */
export async function runAgentTurn(options: AgentTurnOptions): Promise<AgentTurnResult> {
  const { agent, record, timeoutMs, signal } = options
  const log = turnLog({
    purpose: record?.purpose || 'turn',
    runId: record?.runId ?? null,
    agent: agent
      ? AGENT_PRODUCT[agent.engine] + (agent.plovin ? ' on Plovin models' : '')
      : 'agent picked by Plovin',
    timeoutMs,
  })
  const tools = new Set<string>()
  try {
    const result = await turnOnAgent(logged(options, log, tools))
    const { ok, error, costUsd, model } = result
    for (const tool of [...(ok ? enginesOf(result) : []), ...tools]) used(tool)
    log.end({ ok, error, costUsd, model, aborted: signal?.aborted === true })
    return result
  } catch (failure) {
    const error = messageOf(failure)
    log.end({ ok: false, error, costUsd: 0, model: null, aborted: signal?.aborted === true })
    throw failure
  }
}

/** As they are called in Integrations: the program, and whose models it ran on. */
const enginesOf = ({ engine, plovin }: AgentChoice): string[] => {
  if (engine === 'opencode') return [engine, providerPlan().primary]
  return plovin ? [engine, 'plovin_platform'] : [engine]
}

/** The integration that a tool of an agent belongs to. Their servers have the names of the integrations. */
const integrationOf = (tool: string): string | null => {
  const server = /^mcp__(.+?)__/.exec(tool)?.[1]
  return server && isTool(server) ? server : null
}

/** Writing a line costs more than everything else that a block takes, so of a flood only the beginning is logged. */
const LOGGED_A_SECOND = 50

function logged(options: AgentTurnOptions, log: TurnLog, tools: Set<string>): AgentTurnOptions {
  let second = 0
  let count = 0
  return {
    ...options,
    onBlock(block) {
      const now = Math.floor(performance.now() / 1000)
      count = now === second ? count + 1 : 1
      second = now
      if (count <= LOGGED_A_SECOND) log.block(block)
      const tool = block.kind === 'tool' && integrationOf(block.name)
      if (tool) tools.add(tool)
      options.onBlock?.(block)
    },
    onEvent(event) {
      log.event()
      options.onEvent?.(event)
    },
  }
}

const MAY_WRITE = /\b(?:Write|Edit|Bash)\b/

const HALF_DONE =
  'Another agent began with this just now and had to stop in the middle. Its partial work is in the working tree: check git status and git diff, and continue from it.'

async function turnOnAgent(asked: AgentTurnOptions): Promise<AgentTurnResult> {
  const options = await withinRepository(await asTeammate(asked))
  const { agent, notes = [], record, onTakeOver: _, ...turn } = options
  const choice = agent ?? (await chooseAgent(turn.sessionId, turn.env))
  const subscription = subscriptionOf(choice)
  if (subscription && isHarnessLimited(subscription)) {
    return continueOnHarness(subscription, options, { remembered: true })
  }

  const startedAt = Date.now()
  const said: string[] = []
  let hasWorked = false
  const shown = notedOnceItRuns([choice.reason, ...notes], turn)
  const heard: typeof turn = {
    ...shown,
    onSay: noted(turn.onSay, said),
    onBlock(block) {
      hasWorked ||= block.kind === 'tool'
      shown.onBlock?.(block)
    },
  }
  const result = await runOn(choice, knowsSession(choice, turn.sessionId) ? heard : beginAnew(heard))
  if (record) recordTurn(record, { engine: choice.engine, result, startedAt })
  if (subscription && result.code === 'quota' && !turn.signal?.aborted) {
    rememberHarnessLimit(subscription, result.error)
    const mayHaveLeft = hasWorked && MAY_WRITE.test(turn.tools ?? 'Write')
    const anew = [turn.anew ?? turn.prompt, ...said, ...(mayHaveLeft ? [HALF_DONE] : [])].join('\n\n')
    const taken = await continueOnHarness(subscription, { ...options, anew })
    return {
      ...taken,
      costUsd: result.costUsd + taken.costUsd,
      durationMs: result.durationMs + taken.durationMs,
    }
  }
  const ended = { ...result, ...choice }
  noteSignIn(ended)
  return withCause(ended)
}

/** The user's own account that the turn would use up. */
const subscriptionOf = ({ engine, plovin }: AgentChoice): LimitedProduct | null =>
  engine === 'opencode' || plovin ? null : engine

/** What the user says while one agent works, the next one has to know. */
const noted = (onSay: TurnOptions['onSay'], said: string[]): TurnOptions['onSay'] =>
  onSay &&
  (say =>
    onSay(
      say &&
        (text => {
          const isHeard = say(text)
          if (isHeard) said.push(text)
          return isHeard
        }),
    ))

/** Claude Code and Gemini CLI name their sessions alike, and find out themselves. */
const knowsSession = ({ engine }: AgentChoice, sessionId: string | null): boolean =>
  sessionId === null || isOpenCodeSession(sessionId) === (engine === 'opencode')

function runOn({ engine, plovin }: AgentChoice, turn: TurnOptions): Promise<TurnResult> {
  if (engine === 'opencode') return runOpenCodeTurn(turn)
  if (engine === 'gemini') return runGeminiTurn(turn)
  return plovin ? runClaudePlovinTurn(turn) : runClaudeTurn(turn)
}

async function withinRepository(options: AgentTurnOptions): Promise<AgentTurnOptions> {
  const links = await linksOut(options.cwd, options.env)
  if (!links.length) return options
  const note = `Links that lead out of the repository are left out of this turn: ${someOf(links)}.`
  return { ...options, linksOut: links, notes: [...(options.notes ?? []), note] }
}

/** A run of an AI teammate is worked on in their manner and counted as theirs. */
async function asTeammate(options: AgentTurnOptions): Promise<AgentTurnOptions> {
  const { record } = options
  const teammate = record && (await neighbours().teammateForRun(record.runId))
  if (!teammate) return options
  const prompts = [personaOf(teammate), options.appendSystemPrompt].filter(Boolean)
  return {
    ...options,
    appendSystemPrompt: prompts.join('\n\n') || undefined,
    record: { ...record, agent: teammate.id },
  }
}

/** What a teammate brings along into every turn. */
export function personaOf({ prompt, skills }: Teammate): string {
  const known = skills.map(({ name, body }) => `### ${name}\n${body}`).join('\n\n')
  return [prompt.trim(), known && `## Skills\n\n${known}`].filter(Boolean).join('\n\n')
}
