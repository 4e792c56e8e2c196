// Runs the test prompt as a whole turn of an agent, just as the stages run theirs.

import { laterAreas } from '../later-areas'
import { binaryPath } from '../programs/binaries'
import type { ProbeResult, ToolContext, ToolStatus } from '../tool-adapter'
import {
  answeredMessage,
  EXPECTED_ANSWER,
  NO_ANSWER,
  PROMPT,
  PROMPT_MS,
  unexpectedMessage,
} from './test-prompt'

export const TURN_PROMPT = `${PROMPT} Do not use any tool.`

export async function testTurn(
  agent: 'gemini' | 'opencode',
  command: string,
  current: ToolStatus,
  { env, signal, emit }: ToolContext,
  cwd: string,
): Promise<ProbeResult> {
  // Throws when the program can't be used.
  binaryPath(current)
  emit({ type: 'command', command })
  const started = performance.now()
  const turn = await laterAreas().testTurn(agent, {
    cwd,
    prompt: TURN_PROMPT,
    env,
    signal,
    timeoutMs: PROMPT_MS,
    onLine: text => emit({ type: 'line', stream: 'stdout', text }),
  })
  const durationMs = Math.round(performance.now() - started)
  // The expected answer may stand anywhere in the text, so words around it do no harm. An error
  // makes the turn fail even when the text has it.
  const ok = !turn.error && turn.text.includes(EXPECTED_ANSWER)
  if (turn.error) emit({ type: 'line', stream: 'stderr', text: turn.error })
  emit({ type: 'exit', code: ok ? 0 : 1, ok })

  // Takes the agent's name off the front, so "Gemini · x" becomes "x". A turn that names no model
  // gives null.
  const model = turn.model?.replace(/^(?:Gemini|OpenCode) · /, '') ?? null
  const { inputTokens = 0, outputTokens = 0, cacheReadTokens = 0 } = turn.usage ?? {}
  // Counts that the agent left out add 0: input 900 and output 20 alone make 920. For OpenCode the
  // sum stays null, even when usage is there.
  const tokensUsed = agent === 'gemini' && turn.usage ? inputTokens + outputTokens + cacheReadTokens : null
  const shownModel = model ?? (agent === 'opencode' ? 'Plovin Platform' : null)
  const message =
    turn.error ?? (ok ? answeredMessage(durationMs, shownModel, tokensUsed) : unexpectedMessage(turn.text))
  return { ...NO_ANSWER, ok, message, reply: turn.text, model, tokensUsed, durationMs }
}
