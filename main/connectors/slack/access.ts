// Who a bot token belongs to, and which channels the bot may post to.

import type { SlackAccess, SlackChannel } from '../../../common/connections'
import { ServiceError, wordOf } from '../common/web'
import { lackingScopes, POSTS_ANYWHERE } from './app'
import { missingScopes, SlackError, slackCall } from './request'

/** So many channels are asked for at once. It is the most that Slack allows, which also limits the requests of a minute. */
const PAGE = 999
const MOST_PAGES = 20

/** Throws a `ServiceError` when the token doesn't work, or lacks a permission that the bot needs. */
export async function identify(token: string, signal?: AbortSignal): Promise<SlackAccess> {
  const { answer, scopes } = await slackCall<Record<string, unknown>>('auth.test', token, {}, signal)
  const botId = wordOf(answer.bot_id)
  if (!botId) throw new ServiceError('That token isn’t a bot’s. Paste the Bot User OAuth Token (xoxb-…).')
  const lacking = lackingScopes(scopes)
  if (lacking.length) throw new SlackError('missing_scope', missingScopes(lacking))
  return {
    team: {
      id: wordOf(answer.team_id) ?? '',
      name: wordOf(answer.team) ?? 'workspace',
      url: wordOf(answer.url),
    },
    bot: { id: botId, name: wordOf(answer.user) ?? 'Plovin' },
    scopes,
  }
}

interface ListedChannel {
  id?: unknown
  name?: unknown
  is_private?: boolean
  is_member?: boolean
  is_archived?: boolean
}

const channelOf = ({ id, name, is_private, is_member }: ListedChannel): SlackChannel => ({
  id: wordOf(id) ?? '',
  name: wordOf(name) ?? '',
  private: is_private === true,
  member: is_member === true,
})

/** Channels that the bot is in come first. */
export async function listChannels(token: string, signal?: AbortSignal): Promise<SlackChannel[]> {
  const channels = await list('public_channel,private_channel').catch(error => {
    // The app may have no permission to see private channels.
    if (error instanceof SlackError && error.code === 'missing_scope') return list('public_channel')
    throw error
  })
  return channels
    .map(channelOf)
    .filter(({ id, name }) => id && name)
    .sort((one, other) => Number(other.member) - Number(one.member) || one.name.localeCompare(other.name))

  async function list(types: string) {
    const listed: ListedChannel[] = []
    let cursor: string | undefined
    for (let page = 0; page < MOST_PAGES; page++) {
      const { answer } = await slackCall<{
        channels: ListedChannel[]
        response_metadata?: { next_cursor?: string }
      }>(
        'conversations.list',
        token,
        { types, exclude_archived: 'true', limit: String(PAGE), ...(cursor && { cursor }) },
        signal,
      )
      listed.push(...answer.channels.filter(Boolean))
      cursor = answer.response_metadata?.next_cursor
      if (!cursor) break
    }
    return listed
  }
}

/** Throws a `ServiceError` when the bot can't post to the channel. */
export async function readChannel(
  token: string,
  id: string,
  { bot, scopes }: SlackAccess,
  signal?: AbortSignal,
): Promise<SlackChannel> {
  const { answer } = await slackCall<{ channel: ListedChannel }>(
    'conversations.info',
    token,
    { channel: id },
    signal,
  )
  const channel = channelOf(answer.channel)
  const { name, member } = channel
  if (answer.channel.is_archived) throw new ServiceError(`#${name} is archived. Pick another channel.`)
  if (!member && (channel.private || !scopes.includes(POSTS_ANYWHERE))) {
    throw new ServiceError(
      `@${bot.name} isn’t in #${name}. Type /invite @${bot.name} in the channel, then check again.`,
    )
  }
  return channel
}
