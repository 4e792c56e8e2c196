/** Lets the user choose what the bot posts to the channel, and send a message to try it out. */
import { Send } from 'lucide-react'
import { useState } from 'react'
import type { SlackEvents } from '../../../../common/connections'
import { NO_ANSWER, useAction } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Button, Checkbox } from '../../../ui/kit'
import { Note } from '../pieces'
import styles from './slack.module.css'

/**
 * The order here is the order of the checkboxes. The type rejects an unknown key but doesn't
 * notice a missing one, so a new event in SlackEvents needs its own entry to get a box.
 */
const EVENTS: { key: keyof SlackEvents; label: string; detail: string }[] = [
  {
    key: 'approvals',
    label: 'Approval requests',
    detail: 'A stage is waiting for someone to review and approve it.',
  },
  {
    key: 'completions',
    label: 'Completed stages',
    detail: 'A stage is approved, by a person or its automatic gate.',
  },
  { key: 'failures', label: 'Failed runs', detail: 'A stage’s run failed, with the reason.' },
]

interface EventsFormProps {
  events: SlackEvents
  disabled: boolean
  /**
   * Receives only the event that was switched, not the whole set. It should resolve on a refusal
   * as well, because the form waits for it before dropping the unsaved value.
   */
  onChange: (change: Partial<SlackEvents>) => Promise<unknown>
}

export function EventsForm({ events, disabled, onChange }: EventsFormProps) {
  // The boxes show a change at once, while it is still being saved.
  const [unsaved, setUnsaved] = useState<Partial<SlackEvents>>({})
  const change = async (next: Partial<SlackEvents>) => {
    // Holds just the switched key. With { failures: false }, that box shows false while the other
    // two still follow events.
    setUnsaved(next)
    await onChange(next)
    // From here the boxes follow events again. After a refusal events hasn't changed, so the box
    // goes back to its former state.
    setUnsaved({})
  }
  return (
    <fieldset aria-label="Events posted to Slack" className={styles.events}>
      <legend className={styles.legend}>Posted to the channel</legend>
      {EVENTS.map(({ key, label, detail }) => (
        <Checkbox
          key={key}
          label={label}
          description={detail}
          checked={unsaved[key] ?? events[key]}
          disabled={disabled}
          onChange={event => void change({ [key]: event.target.checked })}
        />
      ))}
      <Note>
        Release notes are posted from stage 10’s deploy dialog. Events reach Slack while Plovin is open on{' '}
        {OS.thisDevice}.
      </Note>
    </fieldset>
  )
}

/**
 * Keeps its own busy state for the sending, while disabled tells of the panel's other operations.
 */
export function TestMessage({ disabled }: { disabled: boolean }) {
  const { busy, error, run } = useAction<'send'>()
  const [reachedChannel, setReachedChannel] = useState<string | null>(null)
  const send = async () => {
    // Clears the earlier success first, or it would stand next to the error of a new attempt that
    // fails.
    setReachedChannel(null)
    const request = () => window.plovin!.integrations.slackSendTest()
    const result = await run('send', request, NO_ANSWER)
    // The channel comes from the answer, so the note names where the message went. On a failure it
    // stays null and only the error is shown.
    if (result.ok) setReachedChannel(result.data.channel)
  }
  return (
    <>
      <Button icon={Send} loading={busy !== null} disabled={disabled} onClick={send}>
        Send a test message
      </Button>
      {reachedChannel && <Note tone="success">Test message posted to {reachedChannel}.</Note>}
      {error && <Note tone="danger">{error}</Note>}
    </>
  )
}
