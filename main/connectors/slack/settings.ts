// The bot's token, the channel and what is posted there, kept sealed on this machine.

import type { SlackChannel, SlackEvents } from '../../../common/connections'
import { remember } from '../../core/process'
import { clearSealed, readSealed } from '../../integrations'
import { ServiceError } from '../common/web'

export interface SlackSettings {
  token: string
  team: { id: string; name: string }
  channel: SlackChannel | null
  events: SlackEvents
}

export const ALL_EVENTS: SlackEvents = { approvals: true, completions: true, failures: true }

/** Null: the user hasn't set it up. */
export async function readSettings(): Promise<SlackSettings | null> {
  const saved = (await readSealed('slack', 'bot')) as SlackSettings | undefined
  if (!saved?.token) return null
  // Hides the token: wherever it would be logged or shown, this name stands in its place.
  remember('Slack bot token', saved.token)
  return { ...saved, events: changedEvents(ALL_EVENTS, saved.events) }
}

export const forgetSettings = (): void => clearSealed('slack', 'bot')

/** The events with the changes applied. A change that is neither true nor false is ignored. */
export function changedEvents(events: SlackEvents, changes: unknown): SlackEvents {
  const changedValues = (changes ?? {}) as Record<string, unknown>
  const rows = Object.entries(events).map(([event, isOn]) => {
    const newValue = changedValues[event]
    return [event, typeof newValue === 'boolean' ? newValue : isOn]
  })
  return Object.fromEntries(rows)
}

const BOT = 'Bot User OAuth Token (xoxb-…)'

/** What people paste instead of a bot's token, and what they are told then. */
const OTHER_TOKENS: [form: RegExp, message: string][] = [
  [
    /^https:\/\/hooks\.slack(?:-gov)?\.com\//i,
    `That’s an incoming webhook URL. Plovin needs the ${BOT} of the app’s OAuth & Permissions page.`,
  ],
  [/^xoxp-/, `That’s a user token: messages would go out in your name. Paste the ${BOT} instead.`],
  [/^xapp-/, `That’s an app-level token. Paste the ${BOT} from OAuth & Permissions instead.`],
  [/^(?!xoxb-[A-Za-z\d-]{10,}$)/, 'That doesn’t look like a bot token (xoxb-…).'],
]

/** The token that was pasted, or the saved one when the field is blank. Throws a `ServiceError` for another kind of token. */
export function tokenFrom(typed: unknown, saved?: string): string {
  const token = (typeof typed === 'string' && typed.trim()) || saved
  if (!token) throw new ServiceError('Paste the bot token of your Slack app.')
  const [, message] = OTHER_TOKENS.find(([form]) => form.test(token)) ?? []
  if (message) throw new ServiceError(message)
  remember('Slack bot token', token)
  return token
}
