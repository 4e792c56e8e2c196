// Calls Slack's Web API, and says what its refusals mean for the user.

import { config } from '../../core/config'
import type { WayOn } from '../../core/result'
import { exchange, ServiceError, wordOf } from '../common/web'

/** Slack's codes for a token that has worked before. */
const TOKEN_ERRORS = [
  'token_revoked',
  'token_expired',
  'account_inactive',
  'no_permission',
  'ekm_access_denied',
]
const BAD_TOKEN = ['invalid_auth', 'not_authed']
const CHANNEL_ERRORS: Record<string, string> = {
  channel_not_found:
    'Slack can’t find the channel, or the bot can’t see it. Invite the bot to a private channel with /invite.',
  not_in_channel: 'The bot isn’t in the channel. Type /invite @Plovin in it, then try again.',
  is_archived: 'The channel is archived. Pick another one.',
}
const RESTRICTED = /^restricted_action|^cannot_reply_to_message$/

export class SlackError extends ServiceError {
  constructor(
    /** Slack's own code, or "not_set_up", "ratelimited", "bad_response". */
    readonly code: string,
    message: string,
    way?: WayOn,
    /** After so many milliseconds, Slack takes the same call again. Null: it didn't say. */
    readonly waitMs: number | null = null,
  ) {
    super(message, { way })
  }
}

/** Whether trying again won't help, since somebody has to change something in Slack, or here. */
export const isLasting = (error: unknown): boolean =>
  error instanceof SlackError &&
  ([...BAD_TOKEN, ...TOKEN_ERRORS, 'missing_scope', 'not_set_up'].includes(error.code) ||
    Object.hasOwn(CHANNEL_ERRORS, error.code) ||
    RESTRICTED.test(error.code))

/** How many milliseconds to wait before the next try. Null: Slack didn't say. */
export const waitFor = (error: unknown): number | null => (error instanceof SlackError ? error.waitMs : null)

interface Refusal {
  ok?: boolean
  error?: unknown
  /** The scope that the token lacks. */
  needed?: unknown
}

/** Throws a `SlackError` unless Slack has done what was asked. `scopes` are the permissions of the token. */
export async function slackCall<T>(
  method: string,
  token: string,
  parameters: Record<string, string> = {},
  signal?: AbortSignal,
): Promise<{ answer: T; scopes: string[] }> {
  const { status, headers, json } = await exchange<T & Refusal>(`${config().slackApiUrl}/${method}`, {
    name: 'Slack',
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: new URLSearchParams(parameters),
    signal,
  })
  if (status === 429) {
    const seconds = Number(headers.get('retry-after'))
    const wait = seconds > 0 ? `; try again in ${seconds} s` : ''
    const message = `Slack is rate limiting Plovin${wait}.`
    throw new SlackError('ratelimited', message, undefined, seconds > 0 ? seconds * 1000 : null)
  }
  if (!json) throw new SlackError('bad_response', `Slack answered HTTP ${status} without JSON.`)
  if (json.ok !== true) {
    const error = wordOf(json.error) ?? 'bad_response'
    throw new SlackError(error, explain(error, wordOf(json.needed)))
  }
  return { answer: json, scopes: headers.get('x-oauth-scopes')?.match(/[^\s,]+/g) ?? [] }
}

function explain(error: string, needed: string | null): string {
  if (BAD_TOKEN.includes(error)) {
    return 'Slack rejected the token. Paste the Bot User OAuth Token (xoxb-…) from the app’s OAuth & Permissions page.'
  }
  if (TOKEN_ERRORS.includes(error)) {
    return 'The token was revoked or the app was removed from the workspace. Reinstall the app and paste its new token.'
  }
  if (error === 'missing_scope') return missingScopes(needed ? [needed] : [])
  if (Object.hasOwn(CHANNEL_ERRORS, error)) return CHANNEL_ERRORS[error]!
  if (RESTRICTED.test(error)) return 'The workspace doesn’t let the bot post in that channel.'
  return `Slack answered “${error}”.`
}

export function missingScopes(scopes: readonly string[]): string {
  const isSeveral = scopes.length > 1
  const noun = isSeveral ? 'scopes' : 'scope'
  const names = scopes.length ? `the ${scopes.join(' and ')} ${noun}` : 'a scope'
  return `The app is missing ${names}. Add ${isSeveral ? 'them' : 'it'} under OAuth & Permissions → Bot Token Scopes, reinstall the app and paste the new token.`
}
