/** What the user and the agent have said to each other about a task. */
import { memo } from 'react'
import type {
  Stage06View,
  TaskMessage,
  TaskView,
  ThreadEntry,
} from '../../../../main/stages/build/phases/records'
import { useAuthorName } from '../../../projects/pipeline/stages/members'
import { TerminalMessage } from '../../../ui/kit'
import { Ago, useStageAgent } from '../../common'
import { agentTag, USER_TAG } from './tags'
import styles from './thread.module.css'

interface ThreadProps {
  task: TaskView
  /** What the agent does for this task now. */
  working: Stage06View['working']
}

export function Thread({ task: { thread, question, status }, working }: ThreadProps) {
  const { product } = useStageAgent()
  const busy = working !== null
  const last = thread.findLast(({ from }) => from === 'agent')
  const waits = question !== null || status === 'blocked'
  const awaited = thread.some(entry => entry.from === 'user' && entry.status !== 'answered')
  return (
    <>
      {thread.map(entry => (
        <Entry key={entry.id} entry={entry} product={product} busy={busy} waits={waits && entry === last} />
      ))}
      {busy && awaited && (
        <TerminalMessage
          author={product}
          from="agent"
          tone="text"
          tag={
            <span className={styles.pending}>
              {working.talking ? 'working on a reply…' : 'reads it as it works…'}
            </span>
          }
        />
      )}
    </>
  )
}

interface EntryProps {
  entry: ThreadEntry
  product: string
  busy: boolean
  /** The user’s answer is still to come. */
  waits: boolean
}

const Entry = memo(function Entry({ entry, product, busy, waits }: EntryProps) {
  if (entry.from === 'agent') {
    return (
      <TerminalMessage author={product} from="agent" {...agentTag(entry, waits)}>
        {entry.text}
      </TerminalMessage>
    )
  }
  return <Written message={entry} busy={busy} />
})

function Written({ message, busy }: { message: TaskMessage; busy: boolean }) {
  const { by, mode, at, status, text } = message
  const standing = standingOf(status, busy)
  return (
    <TerminalMessage
      author={useAuthorName(by)}
      from="you"
      tone="text"
      tag={
        <>
          {USER_TAG[mode]} · <Ago at={at} />
          {standing && ` · ${standing}`}
        </>
      }
    >
      {text}
    </TerminalMessage>
  )
}

function standingOf(status: TaskMessage['status'], busy: boolean): string | null {
  if (status === 'queued') return busy ? 'waiting for its current step' : 'queued'
  return status === 'sent' ? 'sent' : null
}
