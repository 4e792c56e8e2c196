// Goes on with a turn on another tool when the subscription that it ran on has reached its limit, and tells the user so.

import type { HarnessFallback } from '../../../common/agent-lines'
import { formatReset } from '../../../common/times'
import { toolName } from '../../../common/tools'
import type { Lack } from '../../../common/who-can'
import { providerPlan } from '../../connectors/ollama/turns'
import { push } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { config } from '../../core/config'
import { remember } from '../../core/process'
import { recordTurn } from '../../pipeline'
import { effectiveModel, gatewayKey } from '../../session'
import { withCause } from '../cause'
import { runClaudePlovinTurn } from '../claude/platform'
import { runCodexTurn } from '../codex/run'
import { neighbours } from '../neighbours'
import { withNotesOnceItRuns } from '../notes'
import { openCodeAvailable, runOpenCodeTurn } from '../opencode/run'
import type { LimitedProduct } from '../products'
import {
  type AgentChoice,
  type AgentTurnOptions,
  type AgentTurnResult,
  beginAnew,
  failedTurn,
  type TurnOptions,
  type TurnResult,
} from '../turn'
import { overLimit } from './memory'
import { takeOverReason, type Via } from './words'

/**
 * `from` is over its limit. OpenCode takes over where it is installed; otherwise the same program goes on with a model that the
 * platform's credits pay for. Only Claude Code and Codex can do that: without OpenCode, a turn of Gemini CLI fails. `remembered`: the
 * limit was known before, nothing was tried, and the user has been told.
 */
export async function continueOnHarness(
  from: LimitedProduct,
  options: AgentTurnOptions,
  { remembered = false } = {},
): Promise<AgentTurnResult> {
  const { agent: _, notes = [], record, onTakeOver, ...turn } = beginAnew(options)
  const startedAt = Date.now()
  const insteadOf = overLimit(from)
  const onOpenCode = from === 'gemini' || (await openCodeAvailable(turn.env)) !== null
  const via = onOpenCode ? 'opencode' : 'same_agent'
  const effective = onOpenCode ? null : await effectiveModel()
  // Undefined on OpenCode, which finds its model itself.
  const model = effective?.ok ? effective.data.model : undefined
  const isCodex = !onOpenCode && from === 'chatgpt'
  const choice: AgentChoice = {
    // Codex is no engine that a stage can choose, so its turns are shown as OpenCode's.
    engine: onOpenCode || isCodex ? 'opencode' : 'claude_code',
    ...(!onOpenCode && { plovin: true }),
    via,
    insteadOf,
    reason: takeOverReason(insteadOf, via, { remembered, model }),
  }
  if (effective && !effective.ok) return withCause({ ...failedTurn(effective.error), ...choice })

  onTakeOver?.(choice)
  console.warn(`[plovin] ${choice.reason}`)
  const withNotes = withNotesOnceItRuns([choice.reason, ...notes], turn, () => {
    if (!remembered) announceHarnessFallback(insteadOf, via, model)
  })
  const run = () => {
    if (!model) return runOpenCodeTurn(withNotes)
    return isCodex ? codexOnPlatform(withNotes, model) : runClaudePlovinTurn({ ...withNotes, model })
  }
  const result = await run()
  if (record) recordTurn(record, { engine: isCodex ? 'codex' : choice.engine, result, startedAt })
  return withCause({ ...result, ...choice })
}

async function codexOnPlatform(options: TurnOptions, model: string): Promise<TurnResult> {
  const key = await gatewayKey()
  if (!key.ok) return failedTurn(key.error)
  // From now on, whatever is logged or shown has this name in place of the key.
  remember('PLOVIN_API_TOKEN', key.data)
  const { cwd, prompt, env, signal, onBlock, timeoutMs } = options
  return runCodexTurn({ cwd, prompt, env, signal, onBlock, timeoutMs, plovin: { model, token: key.data } })
}

/** Tells of it in the windows and in the user's inbox, unless they don't want to hear of such things. */
function announceHarnessFallback({ toolId, until }: Lack, via: Via, model: string | undefined): void {
  const notice: HarnessFallback = {
    from: toolId,
    product: toolName(toolId),
    via,
    ...(model && { model }),
    ...(via === 'opencode' && providerPlan().primary === 'ollama' && { provider: 'ollama' }),
    ...(until && { resetsAt: formatReset(until) }),
  }
  if (config().testMode || !neighbours().recordFallback(notice)) return
  push(NotificationsChannels.harnessFallback, notice)
}
