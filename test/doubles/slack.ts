// Slack's Web API, for one workspace and one bot in it. The bot can be checked, channels can be listed and looked up,
// and messages posted; the rules for posting are Slack's own. No message can be read or changed, and no other member
// says anything.
//
//   const slack = await startSlack()
//   onTestFinished(() => slack.close())
//   PLOVIN_SLACK_API_URL = slack.url
//
// All fields may be read and changed at any time, such as `slack.token = null`.

import { type Context, Hono } from 'hono'
import { serve } from './listen'
import { makePlans, type Plans } from './plans'

export interface SlackDoubleChannel {
  id: string
  name: string
  is_private: boolean
  /** Whether the bot is in it. */
  is_member: boolean
  is_archived: boolean
}

interface SlackState {
  /** The only one that is accepted; null: it was revoked. */
  token: string | null
  team: { id: string; name: string }
  /** What the bot may do. */
  scopes: string[]
  channels: SlackDoubleChannel[]
  /** Those that were posted, each with the name of its channel. */
  messages: { channel: string; text: string; blocks: unknown }[]
  /** The methods that were called, in order: "conversations.list". */
  calls: string[]
  /** What a call of a method gets in place of its answer: an error of Slack's, an HTTP status, or nothing at all. */
  plan: Plans<Planned>['plan']
}

export interface SlackDouble extends SlackState {
  url: string
  close(): Promise<void>
}

type Planned = { error: string; needed?: string } | { status: number; retryAfter?: number } | 'silence'

const newChannel = (
  id: string,
  name: string,
  more: Partial<SlackDoubleChannel> = {},
): SlackDoubleChannel => ({
  id,
  name,
  is_private: false,
  is_member: false,
  is_archived: false,
  ...more,
})

export async function startSlack(): Promise<SlackDouble> {
  const plans = makePlans<Planned>()
  const state: SlackState = {
    token: 'xoxb-token-of-the-double',
    team: { id: 'T0HALDEN', name: 'Halden Works' },
    scopes: ['chat:write', 'channels:read', 'chat:write.public', 'groups:read'],
    channels: [
      newChannel('C0GENERAL', 'general'),
      newChannel('C0RELEASES', 'releases', { is_member: true }),
      newChannel('C0BOARD', 'board', { is_private: true }),
      newChannel('C0OLD', 'old-project', { is_archived: true }),
    ],
    messages: [],
    calls: [],
    plan: plans.plan,
  }

  const app = new Hono()
  app.post('/:method', async c => {
    const method = c.req.param('method')
    state.calls.push(method)
    const planned = plans.take(method)
    if (planned === 'silence') return new Promise<never>(() => {})
    if (planned && 'status' in planned) {
      const headers = planned.retryAfter ? { 'retry-after': String(planned.retryAfter) } : undefined
      return c.body('<html></html>', planned.status as 429, headers)
    }

    c.header('x-oauth-scopes', state.scopes.join(','))
    if (planned) return refuse(c, planned.error, planned.needed)
    if (!state.token || c.req.header('authorization') !== `Bearer ${state.token}`) {
      return refuse(c, 'invalid_auth')
    }
    const form = Object.fromEntries(new URLSearchParams(await c.req.text()))
    return METHODS[method]?.(c, form, state) ?? refuse(c, 'unknown_method')
  })
  return Object.assign(state, await serve(app.fetch))
}

/** `needed`: the scope that the bot lacks. */
const refuse = (c: Context, error: string, needed?: string) => c.json({ ok: false, error, needed })

type Method = (c: Context, form: Record<string, string>, state: SlackState) => Response

const METHODS: Record<string, Method> = {
  'auth.test'(c, _, { team }) {
    const url = `https://${String(team.name).toLowerCase().replaceAll(' ', '-')}.slack.com/`
    return c.json({
      ok: true,
      url,
      team: team.name,
      team_id: team.id,
      user: 'plovin',
      user_id: 'U0PLOVIN',
      bot_id: 'B0PLOVIN',
    })
  },

  'conversations.list'(c, form, { channels, scopes }) {
    const types = form.types?.split(',') ?? []
    if (types.includes('private_channel') && !scopes.includes('groups:read')) {
      return refuse(c, 'missing_scope', 'groups:read')
    }
    const wanted = channels.filter(
      ({ is_private, is_archived }) =>
        types.includes(is_private ? 'private_channel' : 'public_channel') &&
        !(form.exclude_archived === 'true' && is_archived),
    )
    if (!(Number(form.limit) < PAGE_LIMIT)) return refuse(c, 'invalid_limit')

    const start = Number(form.cursor || 0)
    const end = start + Number(form.limit)
    const next_cursor = end < wanted.length ? String(end) : ''
    return c.json({ ok: true, channels: wanted.slice(start, end), response_metadata: { next_cursor } })
  },

  'conversations.info'(c, form, { channels }) {
    const channel = channels.find(({ id }) => id === form.channel)
    return channel ? c.json({ ok: true, channel }) : refuse(c, 'channel_not_found')
  },

  'chat.postMessage'(c, form, { channels, scopes, messages }) {
    const channel = channels.find(({ id }) => id === form.channel)
    if (!channel) return refuse(c, 'channel_not_found')
    if (channel.is_archived) return refuse(c, 'is_archived')
    const mayPostAnywhere = !channel.is_private && scopes.includes('chat:write.public')
    if (!channel.is_member && !mayPostAnywhere) return refuse(c, 'not_in_channel')

    const blocks = form.blocks && JSON.parse(form.blocks)
    if (blocks && !areValidBlocks(blocks)) return refuse(c, 'invalid_blocks')
    messages.push({ channel: channel.name, text: form.text ?? '', blocks })
    return c.json({ ok: true, channel: channel.id })
  },
}

/** A page of channels has to be smaller. */
const PAGE_LIMIT = 1000

const MOST_BLOCKS = 50

/** How many characters a text may have in each kind of block. */
const LONGEST_TEXTS: Record<string, number> = { header: 150, section: 3000, context: 3000 }

interface Block {
  type: string
  text?: { text: string }
  elements?: { text: string }[]
}

const areValidBlocks = (blocks: Block[]): boolean =>
  blocks.length <= MOST_BLOCKS &&
  blocks.every(({ type, text, elements = [] }) => {
    const texts = text ? [text, ...elements] : elements
    return texts.every(({ text }) => text.length > 0 && text.length <= (LONGEST_TEXTS[type] ?? 0))
  })
