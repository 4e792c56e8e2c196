/*
 * Takes the Slack panel from an empty setup to a connected one in a browser page, with a fake
 * bridge in place of the real calls. The statuses come from statusOf, which changes single facts
 * of a finished setup. Tests swap the bridge's answers as they go, so the order matters: a new
 * answer is set before the click that should meet it. Besides the screen, they check the exact
 * arguments of the calls that save.
 */
import { expect, test } from 'vitest'
import type { SlackFacts } from '../../../../common/connections'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, refused } from '../../../for-tests/project-screen'
import { serviceOf } from '../../for-tests'
import { drawerOf, openTool } from '../for-tests'

/**
 * Three channels for the three cases of the invitation note: the bot is in the first, could post
 * to the second without joining, and has to be invited to the third.
 */
const RELEASES = { id: 'C0RELEASES', name: 'releases', private: false, member: true }
const GENERAL = { id: 'C0GENERAL', name: 'general', private: false, member: false }
const BOARD = { id: 'C0BOARD', name: 'board', private: true, member: false }

const SLACK: SlackFacts = {
  token: true,
  access: {
    team: { id: 'T0HALDEN', name: 'Halden Works', url: 'https://halden-works.slack.com/' },
    bot: { id: 'B0PLOVIN', name: 'plovin' },
    scopes: ['chat:write', 'channels:read', 'chat:write.public'],
  },
  tokenError: null,
  channel: RELEASES,
  channelError: null,
  events: { approvals: true, completions: true, failures: true },
  manifest: '{}',
  createAppUrl: 'https://api.slack.com/apps?new_app=1',
}

/**
 * The error follows the order of the setup: the token first, then the channel, then the lack of
 * one. So { channel: null } gives an authorized service with the error “Pick the channel.”, as
 * authorized depends on the access alone.
 */
const statusOf = (more: Partial<SlackFacts> = {}) => {
  const slack = { ...SLACK, ...more }
  const error = slack.tokenError ?? slack.channelError ?? (slack.channel ? null : 'Pick the channel.')
  return ok(
    serviceOf({ toolId: 'slack', kind: 'bot', authorized: slack.access !== null, error, tools: [], slack }),
  )
}

const drawer = drawerOf('slack')
/**
 * The channel with the bot in it comes first, the order that the picker relies on for its default.
 */
const channels = () => ok([RELEASES, BOARD, GENERAL])
const button = (name: string) => drawer.getByRole('button', { name, exact: true })

test('the way goes from the app over its token to the channel', async () => {
  await openTool('slack', {
    status: statusOf({ token: false, access: null, channel: null }),
    refusal: 'That’s a user token.',
  })
  const create = drawer.getByRole('link', { name: 'Create the app in Slack' })
  await expect.element(create).toHaveAttribute('href', SLACK.createAppUrl)
  await expect.element(button('Save and check')).toBeDisabled()
  await expectAccessible()
  const token = drawer.getByLabelText('Bot User OAuth Token')
  await token.fill('xoxp-1')
  await button('Save and check').click()
  await expect.element(drawer.getByText('That’s a user token.')).toBeVisible()
  // The refused token stays in the field, so the user can correct it instead of pasting it again.
  await expect.element(token).toHaveValue('xoxp-1')

  // Both answers are needed before the click: once the token is accepted, the picker appears and
  // asks for the channels at once.
  answer({
    'integrations:mcp-configure': () => statusOf({ channel: null }),
    'integrations:slack-channels': channels,
  })
  await button('Save and check').click()
  const channel = drawer.getByLabelText('Channel')
  // Nothing was saved or chosen, so the first channel of the list is picked.
  await expect.element(channel).toHaveValue(RELEASES.id)
  await channel.selectOptions(BOARD.id)
  await expect
    .element(drawer.getByText(/^Invite the bot first: type \/invite @plovin in #board/))
    .toBeVisible()
  // The bot isn't in this channel either, but it is public and the scopes include
  // chat:write.public, so no invitation is asked for.
  await channel.selectOptions(GENERAL.id)
  await expect.element(drawer.getByText(/^Saving posts a short message/)).toBeVisible()
  answer({ 'integrations:mcp-configure': () => statusOf({ channel: GENERAL }) })
  await button('Save the channel').click()
  await expect.element(button('Connect Slack')).toBeVisible()
  expect(callsOf('integrations:mcp-configure').at(-1)).toEqual(['slack', { channelId: GENERAL.id }])
  // Slack isn't connected to the workspace yet, so saving the channel must not start a connection
  // test. The next test shows the opposite case.
  expect(callsOf('integrations:test-connection')).toEqual([])
})

test('a switched event is kept at once, and a message can be tried', async () => {
  await openTool('slack', { status: statusOf(), known: {} })
  const failures = drawer.getByLabelText('Failed runs')
  // No answer for saving has been set yet, so the switch fails and the box has to return to its
  // saved state.
  await failures.click()
  await expect
    .poll(() => callsOf('integrations:mcp-configure'))
    .toEqual([['slack', { events: { failures: false } }]])
  // The change was refused.
  await expect.element(failures).toBeChecked()
  // The new status has to carry the changed event. The box follows the status once saving ends,
  // and would be ticked again otherwise.
  const events = { ...SLACK.events, failures: false }
  answer({ 'integrations:mcp-configure': () => statusOf({ events }) })
  await failures.click()
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['slack']])
  await expect.element(failures).not.toBeChecked()

  // First a refusal, then a success, to see that a failed attempt can be repeated with the same
  // button.
  answer({ 'integrations:slack-send-test': () => refused('The channel is archived. Pick another one.') })
  await button('Send a test message').click()
  await expect.element(drawer.getByText('The channel is archived. Pick another one.')).toBeVisible()
  answer({ 'integrations:slack-send-test': () => ok({ channel: '#releases' }) })
  await button('Send a test message').click()
  await expect.element(drawer.getByText('Test message posted to #releases.')).toBeVisible()
})

test('a channel that can’t be posted to any more is picked anew', async () => {
  const channelError = '#releases is archived. Pick another channel.'
  await openTool('slack', { status: statusOf({ channelError }), known: {} })
  await expect.element(drawer.getByText('#releases needs attention')).toBeVisible()
  // The channels have no answer yet, so the listing fails. With nothing to pick and no link, there
  // is nothing to save.
  await expect.element(drawer.getByText('Something went wrong talking to the executor.')).toBeVisible()
  await expect.element(button('Save the channel')).toBeDisabled()
  const link = 'https://halden-works.slack.com/archives/C0GENERAL'
  await drawer.getByLabelText('Not in the list?').fill(link)
  await button('Save the channel').click()
  // A link can be saved even though the listing failed, and it is sent whole, not cut down to the
  // id.
  expect(callsOf('integrations:mcp-configure').at(-1)).toEqual(['slack', { channelId: link }])
  // Without the link the choice goes back to the list, where the saved channel is found after the
  // refresh.
  await drawer.getByLabelText('Not in the list?').clear()
  answer({ 'integrations:slack-channels': channels })
  await button('Refresh').click()
  await expect.element(drawer.getByLabelText('Channel')).toHaveValue(RELEASES.id)
  // A list that is there stays.
  answer({ 'integrations:slack-channels': () => refused('Slack is rate limiting Plovin.') })
  // The refresh fails, yet the earlier list remains, so its picked channel can still be saved.
  await button('Refresh').click()
  await expect.element(drawer.getByText('Slack is rate limiting Plovin.')).toBeVisible()
  await expect.element(button('Save the channel')).toBeEnabled()
})
