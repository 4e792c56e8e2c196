// Goes on with a turn on another tool when the subscription that it ran on has reached its limit, and tells the user so.

import type { HarnessFallback } from '../../../common/agent-lines'
import type { Lack } from '../../../common/who-can'
import { push } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { config } from '../../core/config'
import { remember } from '../../core/process'
import { recordTurn } from '../../pipeline'
import { effectiveModel, gatewayKey } from '../../session'
import { withCause } from '../cause'
import { runClaudePlovinTurn } from '../claude/platform'
import { runCodexTurn } from '../codex/run'
import { neighbours, primaryProvider } from '../neighbours'
import { notedOnceItRuns } from '../notes'
import { openCodeAvailable, runOpenCodeTurn } from '../opencode/run'
import { EXTERNAL_PRODUCT, type LimitedProduct } from '../products'
import {
  type AgentChoice,
  type AgentEngine,
  type AgentTurnOptions,
  type AgentTurnResult,
  beginAnew,
  failedTurn,
  type TurnOptions,
  type TurnResult,
} from '../turn'
import { formatHarnessLimitUntil, overLimit } from './memory'
import { harnessFallbackReason, harnessSkipReason, type Via } from './words'

export const shouldContinueOnHarness = (
  { code }: Pick<TurnResult, 'code'>,
  engine: AgentEngine,
  signal: AbortSignal | undefined,
  plovin: boolean | undefined,
): boolean => !plovin && engine !== 'opencode' && !signal?.aborted && code === 'quota'

/** `remembered`: the limit was known before, nothing was tried and the user has been told. */
export async function continueOnHarness(
  from: LimitedProduct,
  asked: AgentTurnOptions,
  { remembered = false } = {},
): Promise<AgentTurnResult> {
  const options = beginAnew(asked)
  const startedAt = Date.now()
  const hasOpenCode = (await openCodeAvailable(options.env)) !== null
  const via = hasOpenCode || (from !== 'claude_code' && from !== 'chatgpt') ? 'opencode' : 'same_agent'
  const next: Next = { from, via, remembered, startedAt, insteadOf: overLimit(from) }
  return withCause(await (via === 'opencode' ? onOpenCode(options, next) : onSameAgent(options, next)))
}

interface Next {
  from: LimitedProduct
  via: Via
  remembered: boolean
  startedAt: number
  insteadOf: Lack
}

async function onOpenCode(options: AgentTurnOptions, next: Next): Promise<AgentTurnResult> {
  const { agent: _, notes, record, onTakeOver, ...turn } = options
  const choice: AgentChoice = {
    engine: 'opencode',
    via: next.via,
    insteadOf: next.insteadOf,
    reason: reasonOf(next),
  }
  onTakeOver?.(choice)
  const result = await runOpenCodeTurn(telling([choice.reason, ...(notes ?? [])], turn, next))
  if (record) recordTurn(record, { engine: 'opencode', result, startedAt: next.startedAt })
  return { ...result, ...choice }
}

async function onSameAgent(options: AgentTurnOptions, next: Next): Promise<AgentTurnResult> {
  const { agent: _, notes, record, onTakeOver, ...turn } = options
  const isCodex = next.from === 'chatgpt'
  const choice = (model?: string): AgentChoice => ({
    engine: isCodex ? 'opencode' : 'claude_code',
    plovin: true,
    via: next.via,
    insteadOf: next.insteadOf,
    reason: reasonOf(next, model),
  })
  const effective = await effectiveModel()
  if (!effective.ok) return { ...failedTurn(effective.error), ...choice() }
  const { model } = effective.data
  onTakeOver?.(choice(model))
  const told = telling([choice(model).reason, ...(notes ?? [])], turn, next, model)
  const result = isCodex ? await codexOnPlatform(told, model) : await runClaudePlovinTurn({ ...told, model })
  if (record)
    recordTurn(record, { engine: isCodex ? 'codex' : 'claude_code', result, startedAt: next.startedAt })
  return { ...result, ...choice(model) }
}

async function codexOnPlatform(options: TurnOptions, model: string): Promise<TurnResult> {
  const key = await gatewayKey()
  if (!key.ok) return failedTurn(key.error)
  remember('PLOVIN_API_TOKEN', key.data)
  const { cwd, prompt, env, signal, onBlock, timeoutMs } = options
  return runCodexTurn({ cwd, prompt, env, signal, onBlock, timeoutMs, plovin: { model, token: key.data } })
}

function reasonOf({ from, via, remembered }: Next, model?: string): string {
  const product = EXTERNAL_PRODUCT[from]
  const provider = primaryProvider()
  return remembered
    ? harnessSkipReason(product, via, formatHarnessLimitUntil(from), model, provider)
    : harnessFallbackReason(product, via, model, provider)
}

/** The first line is the reason. */
function telling(
  lines: readonly (string | null)[],
  turn: TurnOptions,
  next: Next,
  model?: string,
): TurnOptions {
  console.warn(`[plovin] ${lines[0]}`)
  return notedOnceItRuns(lines, turn, () => {
    if (next.remembered) return
    const resetsAt = formatHarnessLimitUntil(next.from)
    announceHarnessFallback({
      from: next.from,
      product: EXTERNAL_PRODUCT[next.from],
      via: next.via,
      ...(model && { model }),
      ...(next.via === 'opencode' && primaryProvider() === 'ollama' && { provider: 'ollama' }),
      ...(resetsAt && { resetsAt }),
    })
  })
}

/** In the windows and in the user's inbox, unless they don't want to hear of it. */
function announceHarnessFallback(notice: HarnessFallback): void {
  if (config().testMode || !neighbours().recordFallback(notice)) return
  push(NotificationsChannels.harnessFallback, notice)
}
