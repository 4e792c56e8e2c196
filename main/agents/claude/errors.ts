// What is wrong when Claude Code doesn't get on, in words that help: it tells people to type commands that nobody can type
// here, and tries for minutes what can't go well.

import { type Fields, numberOf } from '../../../common/json'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { reasonAlone, waitText } from '../../integrations'
import { isExternalAgentLimit } from '../limits/messages'
import { KEY_REFUSED, saidFailure } from '../program/endings'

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

/** A refused platform key is told as it is: it may only be an old one. */
export function explainClaudeError(said: string, account: Account, tries: number): Failure {
  if (account === 'own' && ASKS_FOR_LOGIN.test(said)) return SIGNED_OUT
  if (KNOWS_NO_SESSION.test(said)) return newFailure('session_gone', said)
  const isRefused = account === 'platform' && REFUSES_KEY.test(said)
  const known = isRefused ? newFailure('refused', said) : saidFailure(said)
  // When a limit ends stands there, too.
  if (!tries || isExternalAgentLimit(said)) return known
  const reason = reasonAlone(said).replace(/^API Error: /, '')
  return { ...known, message: `Claude Code got no answer from its model in ${tries + 1} tries: ${reason}` }
}

/** For the event with which Claude Code tells that it will ask its model again. */
export const waitLine = ({ attempt, max_retries, retry_delay_ms, error_status }: Fields): string => {
  const status = numberOf(error_status)
  const wait = waitText(Math.max(1000, numberOf(retry_delay_ms)))
  return `No answer from the model${status ? ` (${status})` : ''}. Asking again in ${wait}, ${numberOf(attempt)} of ${numberOf(max_retries)}…`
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
  // A limit on the requests of a minute passes meanwhile; any other is for another agent.
  return tries > 2 || numberOf(retry_delay_ms) > MINUTE_MS ? RATE_LIMITED : null
}
