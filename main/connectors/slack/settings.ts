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

export async function readSettings(): Promise<SlackSettings | null> {
  const saved = (await readSealed('slack', 'bot')) as SlackSettings | undefined
  if (!saved?.token) return null
  remember('Slack bot token', saved.token)
  return { ...saved, events: changedEvents(ALL_EVENTS, saved.events) }
}

export const forgetSettings = (): void => clearSealed('slack', 'bot')

export function changedEvents(events: SlackEvents, change: unknown): SlackEvents {
  const wanted = (change ?? {}) as Record<string, unknown>
  const rows = Object.entries(events).map(([event, on]) => {
    const given = wanted[event]
    return [event, typeof given === 'boolean' ? given : on]
  })
  return Object.fromEntries(rows)
}

const BOT = 'Bot User OAuth Token (xoxb-…)'

const OTHER_TOKENS: [form: RegExp, message: string][] = [
  [
    /^https:\/\/hooks\.slack(?:-gov)?\.com\//i,
    `That’s an incoming webhook URL. Plovin needs the ${BOT} of the app’s OAuth & Permissions page.`,
  ],
  [/^xoxp-/, `That’s a user token: messages would go out in your name. Paste the ${BOT} instead.`],
  [/^xapp-/, `That’s an app-level token. Paste the ${BOT} from OAuth & Permissions instead.`],
  [/^(?!xoxb-[A-Za-z\d-]{10,}$)/, 'That doesn’t look like a bot token (xoxb-…).'],
]

/** What was pasted; without anything, the saved token goes on. */
export function tokenFrom(typed: unknown, saved?: string): string {
  const token = (typeof typed === 'string' && typed.trim()) || saved
  if (!token) throw new ServiceError('Paste the bot token of your Slack app.')
  const other = OTHER_TOKENS.find(([form]) => form.test(token))
  if (other) throw new ServiceError(other[1])
  remember('Slack bot token', token)
  return token
}
