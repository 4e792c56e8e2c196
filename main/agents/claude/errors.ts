// What is wrong when Claude Code doesn't get on, in words that help: it tells people to type commands that nobody can type
// here, and tries for minutes what can't go well.

import { type Fields, numberOf } from '../../../common/json'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { reasonWithoutAdvice, waitText } from '../../integrations'
import { isExternalAgentLimit } from '../limits/messages'
import { failureInWords, KEY_REFUSED } from '../program/endings'

const SIGNED_OUT = newFailure(
  'signed_out',
  'Claude Code isn’t signed in (or its sign-in expired). Sign in again in Integrations › Claude Code.',
  inIntegrations('claude_code'),
)
const RATE_LIMITED = newFailure('quota', 'Claude Code hit its rate limit (429).')

// Claude Code's own words.
const ASKS_FOR_LOGIN = /Not logged in|Please run \/login|Failed to authenticate|Invalid API key/i
const REFUSES_KEY = /401|403|unauthorized/i
/** The session was held on another computer, with another agent, or long ago. */
const KNOWS_NO_SESSION = /^No conversation found/

const MINUTE_MS = 60_000

/** Whose account the turn runs on. */
export type Account = 'own' | 'platform'

/** `tries` counts how often Claude Code has asked its model again in vain. */
export function explainClaudeError(message: string, account: Account, tries: number): Failure {
  if (account === 'own' && ASKS_FOR_LOGIN.test(message)) return SIGNED_OUT
  if (KNOWS_NO_SESSION.test(message)) return newFailure('session_gone', message)
  // The caller tries again with a new key when it gets this code.
  const isRefused = account === 'platform' && REFUSES_KEY.test(message)
  const failure = isRefused ? newFailure('refused', message) : failureInWords(message)
  // The message of a usage limit stays whole, because others read in it when the limit ends.
  if (!tries || isExternalAgentLimit(message)) return failure
  const reason = reasonWithoutAdvice(message).replace(/^API Error: /, '')
  return { ...failure, message: `Claude Code got no answer from its model in ${tries + 1} tries: ${reason}` }
}

/** For the event with which Claude Code tells that it will ask its model again: "No answer from the model (529). Asking again …" */
export const waitLine = ({ attempt, max_retries, retry_delay_ms, error_status }: Fields): string => {
  const status = numberOf(error_status)
  const reason = status ? ` (${status})` : ''
  const wait = waitText(Math.max(1000, numberOf(retry_delay_ms)))
  return `No answer from the model${reason}. Asking again in ${wait}, ${numberOf(attempt)} of ${numberOf(max_retries)}…`
}

/** Why it isn't worth waiting for the next try; null when it is. */
export function whyHopeless(
  { attempt, retry_delay_ms, error_status }: Fields,
  account: Account,
): Failure | null {
  const tries = numberOf(attempt)
  if (error_status === 401) {
    if (account === 'platform') return KEY_REFUSED
    // After the first refusal Claude Code renews its sign-in.
    return tries > 1 ? SIGNED_OUT : null
  }
  if (error_status !== 429 || account === 'platform') return null
  // A limit on the requests of one minute is over by the next try. With any other limit, another agent has to take over.
  return tries > 2 || numberOf(retry_delay_ms) > MINUTE_MS ? RATE_LIMITED : null
}
