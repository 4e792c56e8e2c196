/** The one channel that the bot posts to. */
import { Lock, RefreshCw } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { SlackAccess, SlackChannel } from '../../../../common/connections'
import { NO_ANSWER, useApi } from '../../../ui/data'
import { counted } from '../../../ui/format'
import { Button, Field, Input, Loading, Select } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

interface ChannelPickerProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: SlackAccess
  saved: SlackChannel | null
}

export function ChannelPicker({ access, saved, tool, ...form }: ChannelPickerProps) {
  const { integrations } = window.plovin!
  const { data, loading, refreshing, error, reload } = useApi(
    'integrations.slackChannels',
    () => integrations.slackChannels(),
    [access.team.id],
    { failure: NO_ANSWER },
  )
  const [chosen, setChosen] = useState(saved?.id)
  const [typed, setTyped] = useState('')
  const link = typed.trim()
  const channels = data ?? []
  // Channels with the bot in them come first.
  const picked = channels.find(({ id }) => id === chosen) ?? channels[0]
  const listing = loading || refreshing

  // Nothing else can be done with the tool until it has ended.
  const leave = useEffectEvent(() => {
    if (listing) integrations.cancel('slack').catch(() => {})
  })
  useEffect(() => () => leave(), [])

  return (
    <SetupForm
      {...form}
      tool={tool}
      input={link ? { channelId: link } : picked && !listing ? { channelId: picked.id } : null}
      label="Save the channel"
      saving="Posting…"
      more={
        <Button
          variant="ghost"
          icon={RefreshCw}
          loading={refreshing}
          disabled={tool.busy !== null || loading}
          onClick={reload}
        >
          Refresh
        </Button>
      }
    >
      <Field label="Channel" hint={data && counted(data.length, 'channel')}>
        {loading ? (
          <Loading>Listing the channels…</Loading>
        ) : (
          <Select
            value={picked?.id ?? ''}
            disabled={tool.busy !== null || !picked || link !== ''}
            onChange={event => setChosen(event.target.value)}
          >
            {!picked && <option value="">No channels found</option>}
            {channels.map(channel => (
              <option key={channel.id} value={channel.id}>
                {channel.private ? '🔒 ' : '#'}
                {channel.name}
                {!channel.member && ' · bot not in it'}
              </option>
            ))}
          </Select>
        )}
      </Field>
      {error && <Note tone="danger">{error}</Note>}
      <Field label="Not in the list?" hint="In Slack: Copy → Copy link, in the channel’s menu">
        <Input
          value={typed}
          placeholder="https://…slack.com/archives/C…"
          onChange={event => setTyped(event.target.value)}
        />
      </Field>
      {picked && !link && needsInvite(picked, access) ? (
        <Note tone="warning" icon={Lock}>
          Invite the bot first: type /invite @{access.bot.name} in #{picked.name}, then save.
        </Note>
      ) : (
        <Note>Saving posts a short message to the channel, to check the bot can post there.</Note>
      )}
    </SetupForm>
  )
}

const needsInvite = (channel: SlackChannel, { scopes }: SlackAccess) =>
  !channel.member && (channel.private || !scopes.includes('chat:write.public'))
