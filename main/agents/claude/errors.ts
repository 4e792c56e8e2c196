// What is wrong when Claude Code doesn't get on, in words that help: it tells people to type commands that nobody can type
// here, and tries for minutes what can't go well.

import { reasonAlone, waitText } from '../../integrations'
import { isExternalAgentLimit } from '../limits/messages'
import { KEY_REFUSED } from '../program/endings'
import { type Fields, numberOf } from '../program/json'

const SIGNED_OUT =
  'Claude Code isn’t signed in (or its sign-in expired). Sign in again in Integrations › Claude Code.'
const ASKS_FOR_LOGIN = /Not logged in|Please run \/login|Failed to authenticate|Invalid API key/i

const RATE_LIMITED = 'Claude Code hit its rate limit (429).'
const MINUTE_MS = 60_000

/** Whose account the turn runs on. */
export type Account = 'own' | 'platform'

/** A refused platform key is told as it is: it may only be an old one. */
export function explainClaudeError(said: string, account: Account, tries: number): string {
  if (account === 'own' && ASKS_FOR_LOGIN.test(said)) return SIGNED_OUT
  // When a limit ends stands there, too.
  if (!tries || isExternalAgentLimit(said)) return said
  const reason = reasonAlone(said).replace(/^API Error: /, '')
  return `Claude Code got no answer from its model in ${tries + 1} tries: ${reason}`
}

/** Of the event with which Claude Code tells that it will ask its model again. */
export const waitLine = ({ attempt, max_retries, retry_delay_ms, error_status }: Fields): string => {
  const status = numberOf(error_status)
  const wait = waitText(Math.max(1000, numberOf(retry_delay_ms)))
  return `No answer from the model${status ? ` (${status})` : ''}. Asking again in ${wait}, ${numberOf(attempt)} of ${numberOf(max_retries)}…`
}

/** Why it isn't worth waiting for the next try; null when it is. */
export function whyHopeless(
  { attempt, retry_delay_ms, error_status }: Fields,
  account: Account,
): string | null {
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
