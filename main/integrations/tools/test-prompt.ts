// A short prompt with a known answer. When an agent answers it, its account and its model work. The sentences for the user are here
// as well.

import { counted } from '../../../common/amounts'
import { firstLine } from '../../core/process'
import type { ProbeResult } from '../tool-adapter'

export const EXPECTED_ANSWER = 'PLOVIN_OK'
export const PROMPT = `Reply with exactly the text ${EXPECTED_ANSWER} and nothing else.`
export const PROMPT_MS = 3 * 60_000

const LONGEST_ANSWER = 120

/** The fields of a test that has brought no answer, for adapters to begin with. */
export const NO_ANSWER: Omit<ProbeResult, 'message' | 'durationMs'> = {
  ok: false,
  reply: '',
  model: null,
  sessionId: null,
  tokensUsed: null,
  costUsd: null,
}

export const seconds = (ms: number): string => `${(ms / 1000).toFixed(1)} s`

export const answeredMessage = (
  durationMs: number,
  model: string | null,
  tokens: number | null = null,
): string =>
  [`Answered in ${seconds(durationMs)}`, model, tokens !== null && counted(tokens, 'token')]
    .filter(Boolean)
    .join(' · ')

export const unexpectedMessage = (reply: string): string =>
  `Unexpected answer: ${firstLine(reply).slice(0, LONGEST_ANSWER)}`

/** Why the test has ended early. Null when it hasn't. */
export const interruptedMessage = ({
  aborted,
  timedOut,
}: {
  aborted: boolean
  timedOut: boolean
}): string | null => {
  if (aborted) return 'Test prompt canceled.'
  if (timedOut) return 'Test prompt timed out after 3 minutes.'
  return null
}
