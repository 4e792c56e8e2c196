// Runs the test prompt in Claude Code. The answer comes as a stream of events, which the user is shown in plain words.

import { z } from 'zod'
import { objectIn } from '../../../common/json'
import { explainFailure, firstLine, type OutputStream, redact } from '../../core/process'
import { binaryPath } from '../programs/binaries'
import { runShown } from '../programs/run-shown'
import type { ProbeResult, ToolContext, ToolStatus } from '../tool-adapter'
import {
  answeredMessage,
  EXPECTED_ANSWER,
  interruptedMessage,
  PROMPT,
  PROMPT_MS,
  unexpectedMessage,
} from './test-prompt'

/**
 * A value of the wrong type becomes undefined instead of failing the whole event, so one odd field
 * doesn't cost the others.
 */
const text = z.string().optional().catch(undefined)
const number = z.number().optional().catch(undefined)

/**
 * With a fallback on the fields, parsing fails only when the line is no JSON object at all.
 */
const StreamEvent = z.object({
  type: text,
  subtype: text,
  session_id: text,
  model: text,
  claude_code_version: text,
  message: z
    .object({ model: text, content: z.array(z.object({ type: text, text, name: text })).catch([]) })
    .optional()
    .catch(undefined),
  result: text,
  is_error: z.boolean().optional().catch(undefined),
  duration_ms: number,
  total_cost_usd: number,
  usage: z.record(z.string(), z.unknown()).catch({}),
})

type StreamEvent = z.infer<typeof StreamEvent>

/**
 * Gathers the session, the model and the final result from the events while the program runs, then
 * judges them together with the exit code.
 */
export async function testClaude(
  current: ToolStatus,
  context: ToolContext,
  cwd: string,
): Promise<ProbeResult> {
  let sessionId: string | null = null
  let model: string | null = null
  let resultEvent: StreamEvent | null = null

  const onLine = (stream: OutputStream, line: string) => {
    // Lines on stderr are never read as events. A stdout line that can't be parsed leaves `event`
    // undefined and is shown as it is.
    const event = stream === 'stdout' ? StreamEvent.safeParse(objectIn(line)).data : undefined
    if (event?.type === 'system' && event.subtype === 'init') sessionId = event.session_id ?? null
    // An assistant event without a model keeps the one known so far.
    if (event?.type === 'assistant') model = event.message?.model ?? model
    if (event?.type === 'result') resultEvent = event
    const shownLine = redact(event ? describe(event) : line)
    if (shownLine.trim()) context.emit({ type: 'line', stream, text: shownLine })
  }

  const withoutTools = ['--no-session-persistence', '--tools', '', '--strict-mcp-config']
  const args = ['-p', '--output-format', 'stream-json', '--verbose', ...withoutTools, PROMPT]
  // This is the shortened form for the user; what really runs is `args`.
  const command = `claude -p --output-format stream-json --tools "" "${PROMPT}"`
  // What the program prints is only shown in the words of `onLine`.
  const options = { cwd, timeoutMs: PROMPT_MS, onLine, onShown: undefined }
  const result = await runShown(command, binaryPath(current), args, context, options)

  // The cast is needed because TypeScript doesn't follow the assignment inside `onLine` and would
  // take the variable for null here.
  const final = resultEvent as StreamEvent | null
  const reply = redact(final?.result?.trim() ?? '')
  const tokensUsed = final && tokensIn(final)
  // `=== false` is deliberate in effect: a missing result, or one without a valid `is_error`, is
  // no success even with exit code 0.
  const ok = result.code === 0 && final?.is_error === false && reply.includes(EXPECTED_ANSWER)
  const failure = () => {
    // An error that Claude reports itself comes first, since it says more than the exit code.
    if (final?.is_error) return firstLine(reply) || 'Claude Code reported an error.'
    if (result.code === 0) return unexpectedMessage(reply)
    return explainFailure(result)
  }
  const { latencyMs: durationMs } = result
  const message =
    interruptedMessage(result) ?? (ok ? answeredMessage(durationMs, model, tokensUsed) : failure())
  const costUsd = final?.total_cost_usd ?? null
  return { ok, message, reply, model, sessionId, tokensUsed, costUsd, durationMs }
}

const TOKEN_COUNTS = [
  'input_tokens',
  'cache_creation_input_tokens',
  'cache_read_input_tokens',
  'output_tokens',
]

const tokensIn = ({ usage }: StreamEvent): number =>
  TOKEN_COUNTS.reduce((sum, kind) => sum + (Number(usage[kind]) || 0), 0)

/** The event as a line for the user. Empty when it would tell them nothing. */
function describe(event: StreamEvent): string {
  if (event.type === 'system' && event.subtype === 'init') {
    // The first eight characters are enough for display; the full id goes into the result of
    // testClaude.
    const id = event.session_id?.slice(0, 8) || '—'
    return `session ${id} · ${event.model || 'model ?'} · Claude Code ${event.claude_code_version ?? ''}`.trim()
  }
  if (event.type === 'assistant') {
    const parts = (event.message?.content ?? []).map(part => {
      if (part.type === 'text') return part.text
      if (part.type === 'tool_use') return `[tool ${part.name}]`
      return ''
    })
    const text = parts.filter(Boolean).join(' ')
    // Without any text this returns the empty string, and `onLine` then shows nothing.
    return text && `assistant: ${text}`
  }
  if (event.type !== 'result') return ''
  const cost = event.total_cost_usd
  // Compared with undefined so that a cost of 0 still appears, as $0.0000. A cost of 0.01234 is
  // shown as $0.0123.
  const price = cost === undefined ? '' : ` · ≈ $${cost.toFixed(4)} API-equivalent`
  return `result: ${event.subtype ?? '—'} · ${event.duration_ms ?? '—'} ms${price}`
}
