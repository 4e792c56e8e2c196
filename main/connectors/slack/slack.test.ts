import { expect, onTestFinished, test } from 'vitest'
import { startSlack } from '../../../test/doubles/slack'
import { config, setConfig } from '../../core/config'
import { redact } from '../../core/process'
import { within } from '../../core/time-limit'
import { connectorFor } from '../../integrations/connector'
import { testTools } from '../../integrations/for-tests'
import { laterAreas } from '../../integrations/later-areas'
import { slack as posts, registerConnectors } from '..'
import { tokenFrom } from './settings'

async function setUp() {
  testTools()
  const slack = await startSlack()
  onTestFinished(() => slack.close())
  setConfig({ ...config(), slackApiUrl: slack.url })
  registerConnectors()
  const connector = connectorFor('slack')!
  const configure = (input: unknown, signal = new AbortController().signal) =>
    connector.configure!(input, signal)
  return { slack, connector, configure }
}

const signal = new AbortController().signal
const refusal = (message: string) => ({ ok: false, error: { message } })

test('a bot is connected, picks its channel and posts there', async () => {
  const { slack, connector, configure } = await setUp()
  expect(await connector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    message: 'Paste the bot token of your Slack app first.',
  })
  expect(await posts.target()).toBeNull()
  await expect(posts.post({ text: 'Hello' })).rejects.toThrow(/^Slack isn’t set up on .*in Integrations\.$/)

  const saved = await configure({ token: ` ${slack.token} ` })
  const facts = { token: true, tokenError: null, access: { bot: { name: 'plovin' } }, channel: null }
  expect(saved).toMatchObject({
    ok: true,
    data: { authorized: true, error: 'Pick the channel Plovin posts to.', slack: facts },
  })
  expect(redact(`xoxb: ${slack.token}`)).not.toContain(slack.token)

  expect(await laterAreas().slackChannels(signal)).toMatchObject({
    data: [
      { name: 'releases', member: true },
      { name: 'board', private: true },
      { name: 'general', member: false },
    ],
  })
  expect(await configure({ channelId: 'C0GENERAL' })).toMatchObject({ ok: true, data: { error: null } })
  expect(await configure({ events: { failures: false, unknown: true, approvals: 'yes' } })).toMatchObject({
    data: { slack: { events: { approvals: true, completions: true, failures: false } } },
  })
  expect(await laterAreas().slackSendTest(signal)).toEqual({ ok: true, data: { channel: '#general' } })
  expect(slack.messages).toEqual([
    {
      channel: 'general',
      text: 'Plovin Arbenza will post approval requests and run updates in #general.',
      blocks: [expect.objectContaining({ type: 'section' }), expect.objectContaining({ type: 'context' })],
    },
    expect.objectContaining({ text: 'Test message from Plovin Arbenza.' }),
  ])

  const passed = await connector.test()
  expect(passed).toMatchObject({ ok: true, message: 'Slack · Halden Works · #general · as @plovin' })
  expect(connector.configFor(passed.status)).toEqual({
    workspace: 'Halden Works',
    channel: '#general',
    bot: '@plovin',
    events: 'approvals, completed stages',
    auth: expect.stringMatching(/^Bot token · /),
  })

  // Another workspace has other channels.
  slack.team = { id: 'T0OTHER', name: 'Other' }
  expect(await configure({ token: '' })).toMatchObject({ data: { slack: { channel: null } } })
  await connector.forget!()
  expect(await connector.status()).toMatchObject({ authorized: false, error: null, slack: { token: false } })
})

test('a token or a channel that the bot can’t use is refused, and what was kept stays', async () => {
  const { slack, connector, configure } = await setUp()
  await configure({ token: slack.token, channelId: 'C0RELEASES' })
  const { messages } = slack
  messages.length = 0

  const invite = '@plovin isn’t in #board. Type /invite @plovin in the channel, then check again.'
  expect(await configure({ channelId: 'C0BOARD' })).toMatchObject(refusal(invite))
  const archived = '#old-project is archived. Pick another channel.'
  expect(await configure({ channelId: 'C0OLD' })).toMatchObject(refusal('That isn’t a Slack channel.'))
  slack.channels.push({ ...slack.channels[3]!, id: 'C0OLDER' })
  expect(await configure({ channelId: 'C0OLDER' })).toMatchObject(refusal(archived))
  const scopes = slack.scopes
  slack.scopes = []
  const lacking =
    'The app is missing the chat:write and channels:read scopes. Add them under OAuth & Permissions → Bot Token Scopes, reinstall the app and paste the new token.'
  expect(await configure({ token: slack.token })).toMatchObject(refusal(lacking))
  expect(await connector.test()).toMatchObject({ ok: false, onlyHere: true, message: lacking })
  slack.scopes = scopes
  slack.plan('auth.test', 'silence')
  expect(await configure({ events: {} }, within(200))).toMatchObject(refusal('Canceled.'))
  expect(messages).toEqual([])
  expect(await posts.target()).toMatchObject({ channel: { name: 'releases' }, team: 'Halden Works' })

  // Without the scope for private channels, the public ones are still there.
  slack.scopes = ['chat:write', 'channels:read']
  const listed = await laterAreas().slackChannels(signal)
  expect(listed.ok && listed.data.map(({ name }) => name)).toEqual(['releases', 'general'])
})

test('a large workspace’s channels come page by page', async () => {
  const { slack, configure } = await setUp()
  const more = Array.from({ length: 4500 }, (_, at) => ({
    ...slack.channels[0]!,
    id: `C1${1000 + at}`,
    name: `team-${at}`,
  }))
  slack.channels.push(...more)
  await configure({ token: slack.token })
  const listed = await laterAreas().slackChannels(signal)
  expect(listed.ok && listed.data.length).toBe(4503)
  // One that isn't listed, with what Slack's own "Copy link" gives.
  const channelId = ' https://halden-works.slack.com/archives/C14499 '
  expect(await configure({ channelId })).toMatchObject({
    data: { slack: { channel: { name: 'team-3499' } } },
  })
})

test('answers that are no texts are neither kept nor shown', async () => {
  const { slack, connector, configure } = await setUp()
  const odd = { name: { of: 'nothing' } } as unknown as { name: string }
  slack.team = { id: 'T0HALDEN', ...odd }
  slack.channels = [{ ...slack.channels[0]!, ...odd }, slack.channels[1]!]
  await configure({ token: slack.token, channelId: 'C0RELEASES' })
  expect(await laterAreas().slackChannels(signal)).toMatchObject({ data: [{ name: 'releases' }] })
  const { status } = await connector.test()
  expect(connector.configFor(status)).toMatchObject({ workspace: 'workspace', channel: '#releases' })
})

test.each([
  [{ status: 429, retryAfter: 30 }, 'Slack is rate limiting Plovin; try again in 30 s.', false],
  [{ status: 429 }, 'Slack is rate limiting Plovin.', false],
  [{ status: 503 }, 'Slack answered HTTP 503 without JSON.', false],
  [{ error: 'fatal_error' }, 'Slack answered “fatal_error”.', false],
  [{ error: 'constructor' }, 'Slack answered “constructor”.', false],
  [{ error: 'account_inactive' }, /^The token was revoked or the app was removed/, true],
  [
    { error: 'missing_scope', needed: 'chat:write' },
    /^The app is missing the chat:write scope\. Add it/,
    true,
  ],
  [{ error: 'restricted_action_read_only_channel' }, /^The workspace doesn’t let the bot post/, true],
  [{ error: 'is_archived' }, 'The channel is archived. Pick another one.', true],
])('a message that fails with %j', async (planned, message, lasting) => {
  const { slack, configure } = await setUp()
  await configure({ token: slack.token, channelId: 'C0RELEASES' })
  slack.plan('chat.postMessage', planned)
  const error = await posts.post({ text: 'Hello' }).catch(failure => failure)
  expect(error.message).toMatch(message)
  expect(posts.isLasting(error)).toBe(lasting)
})

test.each([
  ['', 'Paste the bot token of your Slack app.'],
  ['https://hooks.slack.com/services/T0/B0/x', /^That’s an incoming webhook URL\./],
  ['xoxp-1234567890', /^That’s a user token: /],
  ['xapp-1234567890', /^That’s an app-level token\./],
  ['xoxb-123', 'That doesn’t look like a bot token (xoxb-…).'],
  ['xoxb-1234567890\n', null],
])('“%s” as a bot token', (typed, message) => {
  if (message) expect(() => tokenFrom(typed)).toThrow(message)
  else expect(tokenFrom(typed)).toBe(typed.trim())
})
