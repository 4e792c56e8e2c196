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
  /** What the agent does for this task now. Null: nothing. */
  working: Stage06View['working']
}

/**
 * Draws the entries in the order they come in, then one extra line in the agent's name while it
 * works here and a user's message is still unanswered. That line isn't an entry of the thread and
 * goes away once either condition ends.
 */
export function Thread({ task: { thread, question, status }, working }: ThreadProps) {
  const { product } = useStageAgent()
  const busy = working !== null
  // Compared by identity below, so at most one entry is current. A user's message after it doesn't
  // change that: a question keeps "asks · waiting for you" until the task itself no longer has
  // one.
  const lastReply = thread.findLast(({ from }) => from === 'agent')
  // A failed task is left out without effect on the tags, because `agentTag` words a failed reply
  // the same whether it is current or not.
  const needsUser = question !== null || status === 'blocked'
  const hasUnanswered = thread.some(entry => entry.from === 'user' && entry.status !== 'answered')
  return (
    <>
      {thread.map(entry => (
        <Entry
          key={entry.id}
          entry={entry}
          product={product}
          busy={busy}
          isCurrent={needsUser && entry === lastReply}
        />
      ))}
      {busy && hasUnanswered && (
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
  /** The agent works on the task. */
  busy: boolean
  /** The agent’s reply still waits for the user. */
  isCurrent: boolean
}

/**
 * `memo` compares props shallowly, so `Thread` passes plain strings and booleans beside the entry.
 * Passing the whole task or `working` would draw every entry again whenever either object is
 * replaced.
 */
const Entry = memo(function Entry({ entry, product, busy, isCurrent }: EntryProps) {
  if (entry.from === 'agent') {
    return (
      <TerminalMessage author={product} from="agent" {...agentTag(entry, isCurrent)}>
        {entry.text}
      </TerminalMessage>
    )
  }
  return <UserMessage message={entry} busy={busy} />
})

/**
 * A component of its own, so that the `useAuthorName` hook runs on each render. In `Entry` it
 * would come after the early return for agent entries, which hooks don't allow.
 */
function UserMessage({ message, busy }: { message: TaskMessage; busy: boolean }) {
  const { by, mode, at, status, text } = message
  const delivery = deliveryOf(status, busy)
  return (
    <TerminalMessage
      author={useAuthorName(by)}
      from="you"
      tone="text"
      tag={
        <>
          {USER_TAG[mode]} · <Ago at={at} />
          {delivery && ` · ${delivery}`}
        </>
      }
    >
      {text}
    </TerminalMessage>
  )
}

/** Null once the agent has answered: the answer shows that. */
function deliveryOf(status: TaskMessage['status'], busy: boolean): string | null {
  // Only a queued message depends on `busy`; a sent one reads "sent" either way, and "answered"
  // falls through to null, which drops the separator too.
  if (status === 'queued') return busy ? 'waiting for its current step' : 'queued'
  return status === 'sent' ? 'sent' : null
}
