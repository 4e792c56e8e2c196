/** The panel for Slack: the user creates an app there, pastes its token, and chooses a channel for the bot. */
import { Hash } from 'lucide-react'
import { useState } from 'react'
import type { SlackFacts } from '../../../../common/connections'
import { isUsable } from '../mcp/words'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ChangeLink,
  CheckAgain,
  ConnectButton,
  connectStep,
  Note,
  Step,
  Steps,
  type StepWords,
  withoutScheme,
} from '../pieces'
import { ChannelPicker } from './channel-picker'
import { CreateApp } from './create-app'
import { EventsForm, TestMessage } from './posts'
import styles from './slack.module.css'
import { TokenForm } from './token-form'

export function SlackSetup(props: McpPanelProps) {
  const { name, connected, tool, status } = props
  // Which form the user opened by hand. Null doesn't mean that no form is shown: a missing or
  // refused token, or a channel that is missing or has an error, brings one up by itself.
  const [editing, setEditing] = useState<'token' | 'channel' | null>(null)
  const { slack } = status
  // The state hook has to stay above this return, since React needs the same hooks in each render.
  if (!slack) return null

  const { token, access, channel, channelError } = slack
  const ready = isUsable(status)
  const busy = tool.busy !== null

  const close = () => setEditing(null)
  const form = { tool, onSaved: close }
  // Access can also be missing because a check is still running. Only once it has ended does that
  // count as a refusal, so the form doesn't flash up meanwhile.
  const isTokenRefused = !access && !tool.checking
  const asksForToken = editing === 'token' || !token || isTokenRefused
  // Needs access, because the channels are listed with the token. A channel error opens the picker
  // without a click.
  const asksForChannel = access !== null && (editing === 'channel' || !channel || channelError !== null)
  // The token comes before the channel, and the channel before everything else, so at most one
  // form is open. A form can be closed only if the user opened it and there is a working state to
  // go back to: access for the token, a usable status for the channel. The instructions for
  // creating an app are left out when a saved token is refused, as the app exists by then.
  return (
    <>
      <Steps>
        <Step n={1} {...appStep(slack)} />
        <Step n={2} {...tokenStep(slack)} />
        <Step n={3} {...channelStep(slack)} />
        <Step
          n={4}
          {...connectStep({ ...props, ready })}
          detail={
            !connected &&
            'Approval requests and run updates from every stage, and the release notes of stage 10.'
          }
        />
      </Steps>
      {(!token || editing === 'token') && <CreateApp {...slack} />}
      {asksForToken && (
        <TokenForm
          {...form}
          saved={token}
          focused={editing === 'token'}
          onClose={editing && access ? close : undefined}
        />
      )}
      {!asksForToken && asksForChannel && (
        <ChannelPicker
          {...form}
          access={access}
          saved={channel}
          onClose={editing && ready ? close : undefined}
        />
      )}
      {!asksForToken && !asksForChannel && !ready && <CheckAgain tool={tool} />}
      {!asksForToken && !asksForChannel && ready && (
        <>
          {!connected && <ConnectButton name={name} tool={tool} />}
          <EventsForm events={slack.events} disabled={busy} onChange={events => tool.configure({ events })} />
          <TestMessage disabled={busy} />
        </>
      )}
      {access && !asksForToken && (
        <div className={styles.links}>
          {!asksForChannel && (
            <ChangeLink tool={tool} icon={Hash} onClick={() => setEditing('channel')}>
              Change the channel
            </ChangeLink>
          )}
          <ChangeLink tool={tool} onClick={() => setEditing('token')}>
            Replace the token
          </ChangeLink>
        </div>
      )}
    </>
  )
}

/**
 * A saved token stands for the app itself, since a bot token can only come from an app that was
 * created and installed.
 */
function appStep({ token }: SlackFacts): StepWords {
  if (token) return { state: 'done', title: 'Slack app created' }
  return {
    state: 'todo',
    title: 'Create the Plovin app in your Slack workspace',
    detail:
      'Slack’s own MCP server only admits apps published in the Slack Marketplace, so Plovin posts as a bot of an app your workspace creates and installs.',
  }
}

/**
 * Goes from no token, over a token without access, to one that works. Only the last has a team and
 * a bot to name.
 */
function tokenStep({ token, access, tokenError }: SlackFacts): StepWords {
  if (!token) {
    return {
      state: 'todo',
      title: 'Paste the app’s bot token',
      detail: 'The Bot User OAuth Token (xoxb-…) from the app’s OAuth & Permissions page.',
    }
  }
  if (!access) {
    return {
      state: 'warn',
      title: 'The token needs attention',
      detail: <Note tone="warning">{tokenError}</Note>,
    }
  }
  // The address is shown without the slash at its end, and left out if the team has none.
  const { team, bot } = access
  return {
    state: 'done',
    title: `Slack · ${team.name}`,
    detail: (
      <>
        <p>Posts as @{bot.name}</p>
        {team.url && <BreakableText text={withoutScheme(team.url).replace(/\/$/, '')} />}
      </>
    ),
  }
}

function channelStep({ access, channel, channelError }: SlackFacts): StepWords {
  if (!access || !channel) {
    return {
      state: access ? 'todo' : 'blocked',
      title: 'Pick the channel',
      detail: 'Where approval requests and run updates are posted.',
    }
  }
  // Checked after access, so a problem with the token is shown at its own step and not here as
  // well.
  if (channelError) {
    return {
      state: 'warn',
      title: `#${channel.name} needs attention`,
      detail: <Note tone="warning">{channelError}</Note>,
    }
  }
  // For a public channel the detail is false, which renders nothing.
  return {
    state: 'done',
    title: `Posting to #${channel.name}`,
    detail: channel.private && 'Private channel',
  }
}
