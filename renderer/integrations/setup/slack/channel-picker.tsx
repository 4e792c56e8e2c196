/** Lets the user choose the channel that the bot posts to, from a list or by its link. */
import { Lock, RefreshCw } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { SlackAccess, SlackChannel } from '../../../../common/connections'
import { NO_ANSWER, useApi } from '../../../ui/data'
import { counted } from '../../../ui/format'
import { Button, Field, Input, Loading, Select } from '../../../ui/kit'
import { Note, SetupForm, type SetupFormProps } from '../pieces'

/**
 * The tool and the two callbacks are handed on to SetupForm. A null saved channel means that none
 * has been chosen yet.
 */
interface ChannelPickerProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  access: SlackAccess
  saved: SlackChannel | null
}

export function ChannelPicker({ access, saved, tool, ...form }: ChannelPickerProps) {
  const { integrations } = window.plovin!
  // The list belongs to one workspace, so the request is tied to the id of the team.
  const { data, loading, refreshing, error, reload } = useApi(
    'integrations.slackChannels',
    () => integrations.slackChannels(),
    [access.team.id],
    { failure: NO_ANSWER },
  )
  // Only the first render reads the saved id. If that channel is no longer in the list, nothing
  // matches it and the first channel is picked instead.
  const [chosenId, setChosenId] = useState(saved?.id)
  const [typedLink, setTypedLink] = useState('')
  // A link of nothing but spaces becomes empty and leaves the list in charge.
  const link = typedLink.trim()
  // Without data the list is empty, so nothing is picked and the select shows its “No channels
  // found” option.
  const channels = data ?? []
  // Until the user chooses, the first channel is picked: the main process lists those with the bot in them first.
  const picked = channels.find(({ id }) => id === chosenId) ?? channels[0]
  // Covers the first load and later refreshes. In a refresh the old list stays on screen, but a
  // pick from it can't be saved until the new one is there.
  const isListing = loading || refreshing

  // No other operation on the tool can begin until the listing has ended.
  const cancelListing = useEffectEvent(() => {
    // A failed cancel is ignored, as the picker is already going away and has nowhere to show it.
    if (isListing) integrations.cancel('slack').catch(() => {})
  })
  // The cleanup runs when the picker is unmounted. Through the effect event it reads the latest
  // isListing; a plain closure would keep the value of the first render.
  useEffect(() => () => cancelListing(), [])

  /** A link counts more than the list. The main process finds the channel's id in it. */
  function input() {
    // The link is sent whole in channelId, and works even while the list is loading or has failed.
    // Null means there is nothing to save yet.
    if (link) return { channelId: link }
    return picked && !isListing ? { channelId: picked.id } : null
  }

  return (
    <SetupForm
      {...form}
      tool={tool}
      input={input()}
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
            onChange={event => setChosenId(event.target.value)}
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
          value={typedLink}
          placeholder="https://…slack.com/archives/C…"
          onChange={event => setTypedLink(event.target.value)}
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

/**
 * A private channel needs the bot as a member, while a public one needs it only if the token lacks
 * chat:write.public. With that scope, a public channel without the bot gives false and a private
 * one true. The result only changes the note; saving stays possible.
 */
const needsInvite = (channel: SlackChannel, { scopes }: SlackAccess) =>
  !channel.member && (channel.private || !scopes.includes('chat:write.public'))
