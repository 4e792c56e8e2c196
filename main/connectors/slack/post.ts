// Messages to the channel that the user has picked.

import type { SlackChannel, SlackEvents } from '../../../common/connections'
import { OS } from '../../core/platform'
import { inIntegrations } from '../../core/result'
import { blocks, context, section } from './blocks'
import { isLasting, SlackError, slackCall, waitFor } from './request'
import { readSettings, type SlackSettings } from './settings'

export { isLasting, waitFor }

export interface SlackMessage {
  /** What notifications show, and every place that can't show blocks. */
  text: string
  blocks?: object[]
}

export interface SlackTarget {
  channel: { id: string; name: string }
  /** The name of the workspace in Slack. */
  team: string
  /** What the user wants to hear of. */
  events: SlackEvents
}

/** Where messages go. Null: Slack isn't set up. */
export async function target(): Promise<SlackTarget | null> {
  const settings = await readSettings()
  if (!settings?.channel) return null
  const { channel, team, events } = settings
  return { channel: { id: channel.id, name: channel.name }, team: team.name, events }
}

/**
 * Posts to the channel that the user has picked, and answers which one that is. When it throws, `isLasting` tells whether trying again would
 * be of no use.
 */
export async function post(message: SlackMessage, signal?: AbortSignal): Promise<SlackChannel> {
  const { token, channel } = await connected()
  if (!channel) throw notSetUp()
  await postTo(token, channel.id, message, signal)
  return channel
}

/** Throws while Slack isn't set up. */
export async function connected(): Promise<SlackSettings> {
  const settings = await readSettings()
  if (!settings) throw notSetUp()
  return settings
}

const notSetUp = () =>
  new SlackError(
    'not_set_up',
    `Slack isn’t set up on ${OS.thisDevice}: connect it in Integrations.`,
    inIntegrations('slack'),
  )

export async function postTo(
  token: string,
  channel: string,
  { text, blocks }: SlackMessage,
  signal?: AbortSignal,
): Promise<void> {
  const parameters = {
    channel,
    text,
    unfurl_links: 'false',
    unfurl_media: 'false',
    ...(blocks?.length && { blocks: JSON.stringify(blocks) }),
  }
  await slackCall('chat.postMessage', token, parameters, signal)
}

export const testMessage: SlackMessage = {
  text: 'Test message from Plovin Arbenza.',
  blocks: blocks(
    section(':white_check_mark: *Test message from Plovin Arbenza.* Notifications reach this channel.'),
  ),
}

export const welcomeTo = (channel: string): SlackMessage => ({
  text: `Plovin Arbenza will post approval requests and run updates in #${channel}.`,
  blocks: blocks(
    section(':wave: *Plovin Arbenza* will post approval requests and run updates in this channel.'),
    context('Change the channel or the events in Plovin → Integrations → Slack.'),
  ),
})
