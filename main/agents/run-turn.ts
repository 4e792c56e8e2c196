// The one way to run a turn of an AI coding agent, for every stage, review and teammate.

import { someOf } from '../../common/texts'
import { isTool } from '../../common/tools'
import { providerPlan } from '../connectors/ollama/turns'
import { isOpenCodeSession } from '../core/bridge/agent-labels'
import { messageOf } from '../core/result'
import { linksOut } from '../git'
import { noteSuccessfulUse } from '../integrations'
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
import { withNotesOnceItRuns } from './notes'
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
  const usedIntegrations = new Set<string>()
  try {
    const result = await turnOnAgent(logged(options, log, usedIntegrations))
    const { ok, error, costUsd, model } = result
    for (const tool of [...(ok ? enginesOf(result) : []), ...usedIntegrations]) noteSuccessfulUse(tool)
    log.end({ ok, error, costUsd, model, aborted: signal?.aborted === true })
    return result
  } catch (failure) {
    const error = messageOf(failure)
    log.end({ ok: false, error, costUsd: 0, model: null, aborted: signal?.aborted === true })
    throw failure
  }
}

/** The ids under Integrations of the program that ran, and of whoever gave it the models. */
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

/** Notes in the log what the turn shows, and in `usedIntegrations` the ids of those that it uses. */
function logged(options: AgentTurnOptions, log: TurnLog, usedIntegrations: Set<string>): AgentTurnOptions {
  let countedSecond = 0
  let blocksInSecond = 0
  return {
    ...options,
    onBlock(block) {
      const second = Math.floor(performance.now() / 1000)
      blocksInSecond = second === countedSecond ? blocksInSecond + 1 : 1
      countedSecond = second
      if (blocksInSecond <= LOGGED_A_SECOND) log.block(block)
      const integration = block.kind === 'tool' && integrationOf(block.name)
      if (integration) usedIntegrations.add(integration)
      options.onBlock?.(block)
    },
    onEvent(event) {
      log.event()
      options.onEvent?.(event)
    },
  }
}

/** Finds the tools that can change files in the list of those that a turn may use. */
const MAY_WRITE = /\b(?:Write|Edit|Bash)\b/

/** What the agent that takes over is told when the first one may have changed files. */
const HALF_DONE =
  'Another agent began with this just now and had to stop in the middle. Its partial work is in the working tree: check git status and git diff, and continue from it.'

/** Runs the turn on the agent that it was given or that is chosen for it, and on the next one when a usage limit ends it. */
async function turnOnAgent(turnOptions: AgentTurnOptions): Promise<AgentTurnResult> {
  const options = await withinRepository(await asTeammate(turnOptions))
  const { agent, notes = [], record, onTakeOver: _, ...turn } = options
  const choice = agent ?? (await chooseAgent(turn.sessionId, turn.env))
  const subscription = subscriptionOf(choice)
  // The limit is known from an earlier turn and still holds, so this agent isn't even tried.
  if (subscription && isHarnessLimited(subscription)) {
    return continueOnHarness(subscription, options, { remembered: true })
  }

  const startedAt = Date.now()
  const userMessages: string[] = []
  let hasUsedTools = false
  const withNotes = withNotesOnceItRuns([choice.reason, ...notes], turn)
  const watched: typeof turn = {
    ...withNotes,
    onSay: notingMessages(turn.onSay, userMessages),
    onBlock(block) {
      hasUsedTools ||= block.kind === 'tool'
      withNotes.onBlock?.(block)
    },
  }
  const result = await runOn(choice, knowsSession(choice, turn.sessionId) ? watched : beginAnew(watched))
  if (record) recordTurn(record, { engine: choice.engine, result, startedAt })

  if (subscription && result.code === 'quota' && !turn.signal?.aborted) {
    rememberHarnessLimit(subscription, result.error)
    // Without a list of its own, the turn has the usual tools, and those can write.
    const mayHaveChangedFiles = hasUsedTools && MAY_WRITE.test(turn.tools ?? 'Write')
    // The next agent doesn't know the conversation, so it gets the prompt for a new one.
    const promptParts = [
      turn.anew ?? turn.prompt,
      ...userMessages,
      ...(mayHaveChangedFiles ? [HALF_DONE] : []),
    ]
    const next = await continueOnHarness(subscription, { ...options, anew: promptParts.join('\n\n') })
    return {
      ...next,
      costUsd: result.costUsd + next.costUsd,
      durationMs: result.durationMs + next.durationMs,
    }
  }

  const turnResult = { ...result, ...choice }
  noteSignIn(turnResult)
  return withCause(turnResult)
}

/** The user's own subscription that the turn would use up. Null: the turn runs on others' models. */
const subscriptionOf = ({ engine, plovin }: AgentChoice): LimitedProduct | null =>
  engine === 'opencode' || plovin ? null : engine

/**
 * Adds to `messages` what the user says while the agent works: another agent that takes over has to know it. A turn calls `onSay`
 * with a function that sends the agent a message, and with null when the agent doesn't listen any more.
 */
function notingMessages(onSay: TurnOptions['onSay'], messages: string[]): TurnOptions['onSay'] {
  if (!onSay) return undefined
  return say => {
    if (!say) {
      onSay(null)
      return
    }
    onSay(text => {
      const isHeard = say(text)
      if (isHeard) messages.push(text)
      return isHeard
    })
  }
}

/**
 * Whether the agent can go on with the conversation. A session's name tells only whether it is OpenCode's: Claude Code and Gemini CLI
 * name theirs alike, and find out themselves.
 */
const knowsSession = ({ engine }: AgentChoice, sessionId: string | null): boolean =>
  sessionId === null || isOpenCodeSession(sessionId) === (engine === 'opencode')

function runOn({ engine, plovin }: AgentChoice, turn: TurnOptions): Promise<TurnResult> {
  if (engine === 'opencode') return runOpenCodeTurn(turn)
  if (engine === 'gemini') return runGeminiTurn(turn)
  return plovin ? runClaudePlovinTurn(turn) : runClaudeTurn(turn)
}

/** Keeps the agent away from links that lead out of the repository, and tells the user which. */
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

/** The part of the system prompt that makes an agent this teammate: how they work, and what they can do. */
export function personaOf({ prompt, skills }: Teammate): string {
  const skillTexts = skills.map(({ name, body }) => `### ${name}\n${body}`).join('\n\n')
  return [prompt.trim(), skillTexts && `## Skills\n\n${skillTexts}`].filter(Boolean).join('\n\n')
}
