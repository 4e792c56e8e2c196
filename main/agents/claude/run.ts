// One turn of Claude Code, with whatever account or gateway its environment leads to.

import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { OS } from '../../core/platform'
import { which } from '../../core/process'
import { type Failure, newFailure } from '../../core/result'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { cleanEnv } from '../../integrations'
import { exitFailure, killedFailure, notInstalled, timedOutFailure, turnTimeLimit } from '../program/endings'
import { withoutOutsideFiles } from '../program/mentions'
import { type EndedAgent, runAgent } from '../program/run-agent'
import { firstLineOf, joinTexts, toolBlock, usageOf } from '../program/turn-text'
import { vaskPrompt } from '../program/vask-commands'
import {
  beginAnew,
  endedWith,
  failedTurn,
  STOPPED,
  type TurnEvent,
  type TurnResult,
  type TurnUsage,
} from '../turn'
import type { ClaudeOptions } from './arguments'
import { claudeArgs, READ_INSTRUCTIONS, rejectsSnapshotOption } from './arguments'
import { followBackground } from './background'
import { type Account, explainClaudeError, waitLine, whyHopeless } from './errors'
import { type LiveInput, liveInput } from './live-input'

const PRODUCT = 'Claude Code'

export async function runClaudeTurn(options: ClaudeOptions): Promise<TurnResult> {
  // For a turn that judges the repository, its instructions to agents are a part of what is judged, and aren't followed.
  const env = { ...cleanEnv(options.env), ...(!options.judges && READ_INSTRUCTIONS) }
  const bin = await which('claude', env)
  if (!bin) {
    const message = `${PRODUCT} isn’t installed on ${OS.thisDevice}. Set it up in Integrations.`
    return failedTurn(notInstalled(message, 'claude_code'), options)
  }
  return inTemporaryFolder('claude', async folder => {
    let turn: ClaudeOptions = { ...options, env }
    /** This Claude Code is too old for one of the options. It has refused the turn for that, and gets it again without. */
    let lacksSnapshotOption = false
    for (;;) {
      const { ended, result } = await attempt(bin, turn, folder, lacksSnapshotOption)
      if (!lacksSnapshotOption && rejectsSnapshotOption(ended.otherOutput)) {
        lacksSnapshotOption = true
      } else if (turn.sessionId && turn.anew && result.code === 'session_gone') {
        turn = beginAnew(turn)
      } else {
        return result
      }
    }
  })
}

/** People begin with a path, as in "/login answers 500". Claude Code would take that for one of its commands. */
const withoutOwnCommands = (text: string): string =>
  text.startsWith('/') && !vaskPrompt(text) ? ` ${text}` : text

/** Runs the program once. */
async function attempt(bin: string, options: ClaudeOptions, folder: string, lacksSnapshotOption: boolean) {
  const { cwd, env, signal, onSay } = options
  const safeText = (text: string) => withoutOwnCommands(withoutOutsideFiles('claude', text, options.linksOut))
  const prompt = safeText(options.prompt)
  const args = await claudeArgs(options, folder, lacksSnapshotOption)
  const timeoutMs = turnTimeLimit(options.timeoutMs)
  const live = onSay
    ? liveInput(prompt, say => {
        onSay(say && (text => say(safeText(text))))
      })
    : null

  /** Ends the program when it isn't worth waiting for. */
  const stop = new AbortController()
  const turn = claudeStream(options, live, stop)
  const started = performance.now()
  try {
    const ended = await runAgent(bin, args, {
      cwd,
      env,
      signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal,
      timeoutMs,
      ...(live ? { onStdin: live.open } : { input: prompt }),
      onEvent: turn.take,
    })
    return { ended, result: turn.result(ended, timeoutMs, Math.round(performance.now() - started)) }
  } finally {
    live?.close()
  }
}

/** Whether this is an error of Claude Code's own, written as if the agent had said it. The turn's result has the error as well. */
const isOwnWords = (event: Fields): boolean => fieldsOf(event.message).model === '<synthetic>'

/** Follows the events of one run, and makes the turn's result from them. */
function claudeStream(
  { cwd, sessionId, settings, signal, onBlock, onEvent, onWait }: ClaudeOptions,
  live: LiveInput | null,
  stop: AbortController,
) {
  const account: Account = settings ? 'platform' : 'own'
  const texts: string[] = []
  let currentSessionId = sessionId
  let model: string | null = null
  let finalEvent: Fields | null = null
  /** How often Claude Code has asked its model again since the last answer. */
  let tries = 0
  let hopelessFailure: Failure | null = null
  let costUsd = 0
  let usage: TurnUsage | null = null
  const background = followBackground(onWait)

  /** Hears each event. `finished` gives the program that many milliseconds to end by itself, before it is ended. */
  function take(event: Fields, finished: (afterMs?: number) => void): void {
    if (background.take(event, finished)) live?.noteActivity()
    if (isOwnWords(event)) return
    onEvent?.(event as TurnEvent)

    if (event.type === 'system' && event.subtype === 'api_retry') {
      tries = numberOf(event.attempt)
      hopelessFailure ??= whyHopeless(event, account)
      if (hopelessFailure) stop.abort()
      else onWait?.(waitLine(event))
    }
    if (event.type === 'user' && event.isReplay === true) live?.noteRead()
    if (event.type === 'system' && event.subtype === 'init') {
      currentSessionId = textOf(event.session_id) ?? currentSessionId
      model = textOf(event.model)
    }
    if (event.type === 'assistant') {
      tries = 0
      for (const item of contentOf(event)) show(item, !!event.parent_tool_use_id)
    }

    if (event.type !== 'result') return
    finalEvent = event
    costUsd = costAfter(event, costUsd)
    usage = sumOf(usage, usageOf(fieldsOf(event.usage)))
    const ended = () => background.noteTurnEnd(finished)
    if (live) live.noteAnswer(event.is_error === true, ended)
    else ended()
  }

  /** A helper is another agent that this one has sent. What it says is for that agent, not for the user. */
  function show(item: Fields, byHelper: boolean): void {
    const text = item.type === 'text' && !byHelper ? textOf(item.text)?.trim() : null
    if (text) {
      texts.push(text)
      onBlock?.({ kind: 'text', text })
    }
    if (item.type === 'tool_use') {
      const name = textOf(item.name) ?? 'Tool'
      onBlock?.(toolBlock(name, fieldsOf(item.input), cwd, { withCommand: false }))
    }
  }

  function whyFailed(ended: EndedAgent, timeoutMs: number): Failure | null {
    if (hopelessFailure && !signal?.aborted) return hopelessFailure
    // When the time is over after the agent has answered, only something in the background went on. That is no failure.
    const timedOut = ended.timedOut && !background.hasEnded()
    const explain = (message: string) => explainClaudeError(message, account, tries)
    return failureOf({ ...ended, timedOut }, timeoutMs, finalEvent, explain)
  }

  function result(ended: EndedAgent, timeoutMs: number, durationMs: number): TurnResult {
    const failed = whyFailed(ended, timeoutMs)
    return {
      ...endedWith(failed),
      sessionId: textOf(finalEvent?.session_id) ?? currentSessionId,
      model,
      text: joinTexts(texts),
      costUsd,
      durationMs,
      ...(usage && { usage }),
      ...(failed && tries > 0 && { exhausted: true }),
    }
  }

  return { take, result }
}

/** A turn can have several results, each of which counts only what was used since the one before. */
function sumOf(total: TurnUsage | null, added: TurnUsage | null): TurnUsage | null {
  if (!total || !added) return total ?? added
  return {
    inputTokens: total.inputTokens + added.inputTokens,
    outputTokens: total.outputTokens + added.outputTokens,
    cacheReadTokens: total.cacheReadTokens + added.cacheReadTokens,
  }
}

/**
 * What the turn has cost, with this result. `total_cost_usd` includes earlier turns of the conversation, so it is only for
 * versions of Claude Code that don't tell the cost since the last result.
 */
function costAfter(
  { model_usage_since_last_result: models, total_cost_usd }: Fields,
  costBefore: number,
): number {
  if (!models) return numberOf(total_cost_usd)
  return Object.values(fieldsOf(models)).reduce<number>(
    (sum, model) => sum + numberOf(fieldsOf(model).costUSD),
    costBefore,
  )
}

const contentOf = (event: Fields): Fields[] => listOf(fieldsOf(event.message).content).map(fieldsOf)

function failureOf(
  ended: EndedAgent,
  timeoutMs: number,
  finalEvent: Fields | null,
  explain: (message: string) => Failure,
): Failure | null {
  if (ended.aborted) return STOPPED
  if (ended.timedOut) return timedOutFailure(PRODUCT, timeoutMs)
  if (finalEvent) {
    if (finalEvent.is_error !== true && !textOf(finalEvent.subtype)?.startsWith('error')) return null
    const firstError = firstLineOf(listOf(finalEvent.errors)[0], '')
    const message = firstLineOf(finalEvent.result, firstError)
    return message ? explain(message) : newFailure('error', `${PRODUCT} reported an error.`)
  }
  if (ended.exitSignal) return killedFailure(PRODUCT, ended.exitSignal)
  return exitFailure(PRODUCT, ended)
}
