// One turn of Claude Code, with whatever account or gateway its environment leads to.

import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { OS } from '../../core/platform'
import { which } from '../../core/process'
import { type Failure, newFailure } from '../../core/result'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { cleanEnv } from '../../integrations'
import { exitFailure, killedFailure, notInstalled, timedOutFailure, timeLimit } from '../program/endings'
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
import { claudeArgs, knowsNoSnapshot, READ_INSTRUCTIONS } from './arguments'
import { followBackground } from './background'
import { type Account, explainClaudeError, waitLine, whyHopeless } from './errors'
import { liveInput } from './live-input'

const PRODUCT = 'Claude Code'

export async function runClaudeTurn(options: ClaudeOptions): Promise<TurnResult> {
  const env = { ...cleanEnv(options.env), ...(!options.judges && READ_INSTRUCTIONS) }
  const bin = await which('claude', env)
  if (!bin) {
    const message = `${PRODUCT} isn’t installed on ${OS.thisDevice}. Set it up in Integrations.`
    return failedTurn(notInstalled(message, 'claude_code'), options)
  }
  return inTemporaryFolder('claude', async folder => {
    let turn: ClaudeOptions = { ...options, env }
    let isOld = false
    for (;;) {
      const { ended, result } = await attempt(bin, turn, folder, isOld)
      if (!isOld && knowsNoSnapshot(ended.said)) isOld = true
      else if (turn.sessionId && turn.anew && result.code === 'session_gone') turn = beginAnew(turn)
      else return result
    }
  })
}

/** People begin with a path, as in "/login answers 500". Claude Code would take that for one of its commands. */
const withoutOwnCommands = (text: string): string =>
  text.startsWith('/') && !vaskPrompt(text) ? ` ${text}` : text

async function attempt(bin: string, options: ClaudeOptions, folder: string, isOld: boolean) {
  const { cwd, env, signal, onSay } = options
  const plain = (text: string) => withoutOwnCommands(withoutOutsideFiles('claude', text, options.linksOut))
  const prompt = plain(options.prompt)
  const args = await claudeArgs(options, folder, isOld)
  const timeoutMs = timeLimit(options.timeoutMs)
  const live = onSay ? liveInput(prompt, say => onSay(say && (text => say(plain(text))))) : null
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

/** What Claude Code says itself, in the agent's place: its errors, which the turn ends with. */
const isOwnWords = (event: Fields): boolean => fieldsOf(event.message).model === '<synthetic>'

function claudeStream(
  { cwd, sessionId, settings, signal, onBlock, onEvent, onWait }: ClaudeOptions,
  live: ReturnType<typeof liveInput> | null,
  stop: AbortController,
) {
  const account: Account = settings ? 'platform' : 'own'
  const texts: string[] = []
  let session = sessionId
  let model: string | null = null
  let final: Fields | null = null
  /** Since the model has last answered. */
  let tries = 0
  let hopeless: Failure | null = null
  let costUsd = 0
  let usage: TurnUsage | null = null
  const background = followBackground(onWait)

  function take(event: Fields, finished: (afterMs?: number) => void): void {
    if (background.take(event, finished)) live?.stir()
    if (isOwnWords(event)) return
    onEvent?.(event as TurnEvent)
    if (event.type === 'system' && event.subtype === 'api_retry') {
      tries = numberOf(event.attempt)
      hopeless ??= whyHopeless(event, account)
      if (hopeless) stop.abort()
      else onWait?.(waitLine(event))
    }
    if (event.type === 'user' && event.isReplay === true) live?.read()
    if (event.type === 'system' && event.subtype === 'init') {
      session = textOf(event.session_id) ?? session
      model = textOf(event.model)
    }
    if (event.type === 'assistant') {
      tries = 0
      for (const item of contentOf(event)) show(item, !!event.parent_tool_use_id)
    }
    if (event.type !== 'result') return
    final = event
    costUsd = costAfter(event, costUsd)
    usage = sumOf(usage, usageOf(fieldsOf(event.usage)))
    const ended = () => background.ended(finished)
    if (live) live.answered(event.is_error === true, ended)
    else ended()
  }

  /** What a helper says is for the agent that has sent it, not for the user. */
  function show(item: Fields, byHelper: boolean): void {
    const text = item.type === 'text' && !byHelper ? textOf(item.text)?.trim() : null
    if (text) {
      texts.push(text)
      onBlock?.({ kind: 'text', text })
    }
    if (item.type === 'tool_use') {
      onBlock?.(toolBlock(textOf(item.name) ?? 'Tool', fieldsOf(item.input), cwd, false))
    }
  }

  function result(ended: EndedAgent, timeoutMs: number, durationMs: number): TurnResult {
    // The turn's time was over while only something in the background went on.
    const wasWaiting = background.hasEnded()
    const gaveUp = hopeless !== null && !signal?.aborted
    const failed = gaveUp
      ? hopeless
      : failureOf(wasWaiting ? { ...ended, timedOut: false } : ended, timeoutMs, final, said =>
          explainClaudeError(said, account, tries),
        )
    return {
      ...endedWith(failed),
      sessionId: textOf(final?.session_id) ?? session,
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

/** Each result tells of its own part of the turn. */
const sumOf = (one: TurnUsage | null, other: TurnUsage | null): TurnUsage | null =>
  one && other
    ? {
        inputTokens: one.inputTokens + other.inputTokens,
        outputTokens: one.outputTokens + other.outputTokens,
        cacheReadTokens: one.cacheReadTokens + other.cacheReadTokens,
      }
    : (one ?? other)

/** `total_cost_usd` counts the whole conversation, also what earlier turns of it have cost. */
function costAfter(
  { model_usage_since_last_result: models, total_cost_usd }: Fields,
  before: number,
): number {
  if (!models) return numberOf(total_cost_usd)
  return Object.values(fieldsOf(models)).reduce<number>(
    (sum, model) => sum + numberOf(fieldsOf(model).costUSD),
    before,
  )
}

const contentOf = (event: Fields): Fields[] => listOf(fieldsOf(event.message).content).map(fieldsOf)

function failureOf(
  ended: EndedAgent,
  timeoutMs: number,
  final: Fields | null,
  explain: (said: string) => Failure,
): Failure | null {
  if (ended.aborted) return STOPPED
  if (ended.timedOut) return timedOutFailure(PRODUCT, timeoutMs)
  if (final) {
    if (final.is_error !== true && !textOf(final.subtype)?.startsWith('error')) return null
    const said = firstLineOf(final.result, firstLineOf(listOf(final.errors)[0], ''))
    return said ? explain(said) : newFailure('error', `${PRODUCT} reported an error.`)
  }
  if (ended.exitSignal) return killedFailure(PRODUCT, ended.exitSignal)
  return exitFailure(PRODUCT, ended)
}
