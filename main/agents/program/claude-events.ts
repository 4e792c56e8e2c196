// Writes down what other agents do in the form in which Claude Code streams it, for all who follow a turn.

import type { Fields } from '../../../common/json'
import type { TurnEvent, TurnOptions, TurnResult } from '../turn'

export const initEvent = (sessionId: string | null, model: string | null): TurnEvent => ({
  type: 'system',
  subtype: 'init',
  session_id: sessionId,
  model,
})

export const textEvent = (id: string | null, text: string): TurnEvent => ({
  type: 'assistant',
  message: { id, content: [{ type: 'text', text }] },
})

/** For a turn whose answer is known already, so that no agent runs: shows that answer to whoever follows the turn. */
export function replayAnswer(
  { sessionId, model, text }: TurnResult,
  { onEvent, onBlock }: Pick<TurnOptions, 'onEvent' | 'onBlock'>,
): void {
  onEvent?.(initEvent(sessionId, model))
  onEvent?.(textEvent(null, text))
  onBlock?.({ kind: 'text', text })
}

export const toolUseEvent = (
  messageId: string | null,
  tool: { id: string; name: string; input: Fields },
): TurnEvent => ({ type: 'assistant', message: { id: messageId, content: [{ type: 'tool_use', ...tool }] } })

export const toolResultEvent = (
  tool: { id: string; name: string },
  output: string,
  failed: boolean,
): TurnEvent => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: tool.id, content: output, is_error: failed }] },
  ...(tool.name === 'Bash' && { tool_use_result: { stdout: output, stderr: '' } }),
})

export const resultEvent = (result: {
  failed: boolean
  sessionId: string | null
  usage: Fields | null
  costUsd: number
}): TurnEvent => ({
  type: 'result',
  is_error: result.failed,
  usage: result.usage,
  total_cost_usd: result.costUsd,
  session_id: result.sessionId,
})
