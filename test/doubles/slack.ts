// Slack's Web API, for one workspace and one bot in it.
//
//   const slack = await startSlack()
//   onTestFinished(() => slack.close())
//   PLOVIN_SLACK_API_URL = slack.url
//
// A world may be read and changed at any time. Posting to a channel without being in it needs "chat:write.public".

import { Hono } from 'hono'
import { serve } from './listen'
import { makePlans, type Plans } from './plans'

export interface SlackDoubleChannel {
  id: string
  name: string
  is_private: boolean
  is_member: boolean
  is_archived: boolean
}

export interface SlackDouble {
  url: string
  /** The one that is taken; null: it was revoked. */
  token: string | null
  team: { id: string; name: string }
  scopes: string[]
  channels: SlackDoubleChannel[]
  messages: { channel: string; text: string; blocks: unknown }[]
  /** "conversations.list", in order. */
  calls: string[]
  /** The next such call is refused with this error, with an HTTP status, or not answered. */
  plan: Plans<Planned>['plan']
  close(): Promise<void>
}

type Planned = { error: string; needed?: string } | { status: number; retryAfter?: number } | 'silence'

const channelOf = (id: string, name: string, more: Partial<SlackDoubleChannel> = {}): SlackDoubleChannel => ({
  id,
  name,
  is_private: false,
  is_member: false,
  is_archived: false,
  ...more,
})

/** A page of channels has fewer. */
const MOST_LISTED = 1000

const LONGEST: Record<string, number> = { header: 150, section: 3000, context: 3000 }

/** Slack takes neither empty texts nor long ones, and no more than fifty blocks. */
const fits = (blocks: { type: string; text?: { text: string }; elements?: { text: string }[] }[]): boolean =>
  blocks.length <= 50 &&
  blocks.every(({ type, text, elements = [] }) =>
    [...(text ? [text] : []), ...elements].every(
      ({ text }) => text.length > 0 && text.length <= (LONGEST[type] ?? 0),
    ),
  )

export async function startSlack(): Promise<SlackDouble> {
  const plans = makePlans<Planned>()
  const app = new Hono()
  const world: Omit<SlackDouble, 'url' | 'close'> = {
    token: 'xoxb-token-of-the-double',
    team: { id: 'T0HALDEN', name: 'Halden Works' },
    scopes: ['chat:write', 'channels:read', 'chat:write.public', 'groups:read'],
    channels: [
      channelOf('C0GENERAL', 'general'),
      channelOf('C0RELEASES', 'releases', { is_member: true }),
      channelOf('C0BOARD', 'board', { is_private: true }),
      channelOf('C0OLD', 'old-project', { is_archived: true }),
    ],
    messages: [],
    calls: [],
    plan: plans.plan,
  }

  app.post('/:method', async c => {
    const method = c.req.param('method')
    world.calls.push(method)
    const planned = plans.take(method)
    if (planned === 'silence') return new Promise<never>(() => {})
    if (planned && 'status' in planned) {
      const wait = planned.retryAfter ? { 'retry-after': String(planned.retryAfter) } : undefined
      return c.body('<html></html>', planned.status as 429, wait)
    }
    c.header('x-oauth-scopes', world.scopes.join(','))
    const refuse = (error: string, needed?: string) => c.json({ ok: false, error, needed })
    if (planned) return refuse(planned.error, planned.needed)
    if (!world.token || c.req.header('authorization') !== `Bearer ${world.token}`) {
      return refuse('invalid_auth')
    }

    const form = Object.fromEntries(new URLSearchParams(await c.req.text()))
    const channel = world.channels.find(({ id }) => id === form.channel)
    const may = (scope: string) => world.scopes.includes(scope)
    switch (method) {
      case 'auth.test': {
        const url = `https://${String(world.team.name).toLowerCase().replaceAll(' ', '-')}.slack.com/`
        const { id: team_id, name: team } = world.team
        return c.json({
          ok: true,
          url,
          team,
          team_id,
          user: 'plovin',
          user_id: 'U0PLOVIN',
          bot_id: 'B0PLOVIN',
        })
      }
      case 'conversations.list': {
        const types = form.types?.split(',') ?? []
        if (types.includes('private_channel') && !may('groups:read')) {
          return refuse('missing_scope', 'groups:read')
        }
        const found = world.channels.filter(
          ({ is_private, is_archived }) =>
            types.includes(is_private ? 'private_channel' : 'public_channel') &&
            !(form.exclude_archived === 'true' && is_archived),
        )
        if (!(Number(form.limit) < MOST_LISTED)) return refuse('invalid_limit')
        const from = Number(form.cursor || 0)
        const end = from + Number(form.limit)
        const next_cursor = end < found.length ? String(end) : ''
        return c.json({ ok: true, channels: found.slice(from, end), response_metadata: { next_cursor } })
      }
      case 'conversations.info':
        return channel ? c.json({ ok: true, channel }) : refuse('channel_not_found')
      case 'chat.postMessage': {
        if (!channel) return refuse('channel_not_found')
        if (channel.is_archived) return refuse('is_archived')
        if (!channel.is_member && (channel.is_private || !may('chat:write.public'))) {
          return refuse('not_in_channel')
        }
        const { text = '', blocks: sent } = form
        const blocks = sent && JSON.parse(sent)
        if (blocks && !fits(blocks)) return refuse('invalid_blocks')
        world.messages.push({ channel: channel.name, text, blocks })
        return c.json({ ok: true, channel: channel.id })
      }
      default:
        return refuse('unknown_method')
    }
  })
  return Object.assign(world, await serve(app.fetch))
}
