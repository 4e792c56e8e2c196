// Slack, where people hear of their product's stages: a bot posts to one channel.

import type { ConnectorStatus, SlackAccess, SlackEvents } from '../../../common/connections'
import { config } from '../../core/config'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector, type LaterAreas } from '../../integrations'
import { ensureReadable, keep } from '../common/kept'
import { configuring, messageOf, testOf } from '../common/status'
import { ServiceError } from '../common/web'
import { identify, listChannels, readChannel } from './access'
import { slackApp } from './app'
import { connected, post, postTo, testMessage, welcomeTo } from './post'
import {
  ALL_EVENTS,
  changedEvents,
  forgetSettings,
  readSettings,
  type SlackSettings,
  tokenFrom,
} from './settings'

export const slackConnector: Connector = {
  status: inspect,
  async test() {
    const status = await timed(inspect)
    // Everybody brings a bot of their own, so this result says nothing about others.
    return {
      ...testOf(status, describe(status), 'Paste the bot token of your Slack app first.'),
      onlyHere: true,
    }
  },
  configFor({ slack }): Record<string, string> {
    if (!slack?.access || !slack.channel) return {}
    const { access, channel, events } = slack
    const chosenEvents = EVENT_WORDS.filter(([event]) => events[event]).map(([, words]) => words)
    return {
      workspace: access.team.name,
      channel: `#${channel.name}`,
      bot: `@${access.bot.name}`,
      events: chosenEvents.join(', ') || 'release notes only',
      auth: `Bot token · ${OS.keychain}`,
    }
  },
  configure: configuring(async (input, signal) => {
    const { token: typed, channelId, events } = (input ?? {}) as Record<string, unknown>
    // While the key store is locked there seem to be no settings, and the saved ones would be replaced: this throws then.
    await ensureReadable('slack', 'bot')
    const saved = await readSettings()
    const token = tokenFrom(typed, saved?.token)
    const access = await identify(token, signal)
    const { id, name } = access.team
    const settings: SlackSettings = {
      token,
      team: { id, name },
      // A channel of another workspace means nothing here.
      channel: saved?.team.id === id ? saved.channel : null,
      events: changedEvents(saved?.events ?? ALL_EVENTS, events),
    }
    if (channelId !== undefined) settings.channel = await pickChannel(channelId, token, access, signal)
    await keep('slack', 'bot', settings)
    return statusOf(settings, access)
  }),

  forget: forgetSettings,
}

const EVENT_WORDS: [event: keyof SlackEvents, words: string][] = [
  ['approvals', 'approvals'],
  ['completions', 'completed stages'],
  ['failures', 'failed runs'],
]

/** A channel's id, or the link that Slack copies. */
const CHANNEL = /^(?:https:\/\/[\w.-]+\/archives\/)?([A-Z\d]{6,20})(?:[/?#].*)?$/

/** Posts a first message to the channel: nothing else shows that the bot may do so. */
async function pickChannel(typed: unknown, token: string, access: SlackAccess, signal: AbortSignal) {
  const [, id] = (typeof typed === 'string' && CHANNEL.exec(typed.trim())) || []
  if (!id) throw new ServiceError('That isn’t a Slack channel.')
  const channel = await readChannel(token, id, access, signal)
  await postTo(token, id, welcomeTo(channel.name), signal)
  return channel
}

async function inspect(): Promise<ConnectorStatus> {
  const settings = await readSettings()
  if (!settings) return statusOf(null, null)
  try {
    return await statusOf(settings, await identify(settings.token))
  } catch (error) {
    return statusOf(settings, null, messageOf(error))
  }
}

async function statusOf(
  settings: SlackSettings | null,
  access: SlackAccess | null,
  tokenError: string | null = null,
): Promise<ConnectorStatus> {
  const { channel, channelError } = await lookAtChannel(settings, access)
  const missingChannel = access && !channel ? 'Pick the channel Plovin posts to.' : null
  return blankStatus({
    toolId: 'slack',
    kind: 'bot',
    transport: 'http',
    serverUrl: config().slackApiUrl,
    authorized: access !== null,
    server: access && { name: `Slack · ${access.team.name}`, version: `@${access.bot.name}` },
    error: tokenError ?? channelError ?? missingChannel,
    slack: {
      token: settings !== null,
      access,
      tokenError,
      channel,
      channelError,
      events: settings?.events ?? ALL_EVENTS,
      ...slackApp,
    },
  })
}

/** The saved channel as it is now. When the bot can't post to it, the answer says why. */
async function lookAtChannel(settings: SlackSettings | null, access: SlackAccess | null) {
  const { token, channel = null } = settings ?? {}
  if (!token || !channel || !access) return { channel, channelError: null }
  try {
    return { channel: await readChannel(token, channel.id, access), channelError: null }
  } catch (error) {
    return { channel, channelError: messageOf(error) }
  }
}

const describe = ({ slack }: ConnectorStatus) =>
  `Slack · ${slack?.access?.team.name} · #${slack?.channel?.name} · as @${slack?.access?.bot.name}`

const asResult = async <T>(work: () => Promise<T>): Promise<Result<T>> => {
  try {
    return ok(await work())
  } catch (error) {
    return fail('slack_failed', messageOf(error))
  }
}

/** Operations that only Slack's panel has. */
export const slackOperations: Pick<LaterAreas, 'slackChannels' | 'slackSendTest'> = {
  slackChannels: signal => asResult(async () => listChannels((await connected()).token, signal)),
  slackSendTest: signal => asResult(async () => ({ channel: `#${(await post(testMessage, signal)).name}` })),
}
