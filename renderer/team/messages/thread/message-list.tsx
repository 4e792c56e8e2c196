/** The messages of the open conversation, and who is writing at the moment. */
import { Check, CircleAlert, MessageSquare, RotateCw } from 'lucide-react'
import { clockTime, counted } from '../../../ui/format'
import { Button, cx, EmptyState, Icon, Loading } from '../../../ui/kit'
import { TeamAvatar, TypingDots } from '../../common'
import { Bubble, type BubbleProps } from './bubble'
import { type ThreadItem, type ThreadMessage, threadItems } from './messages'
import styles from './thread.module.css'
import { usePinned } from './use-pinned'
import type { Thread } from './use-thread'

/**
 * Draws the messages in a scrolling log, or a placeholder while they load, after an error, or when
 * there are none. The messages go through threadItems, which adds a line for each new day and
 * decides which bubbles show their author, and each resulting item is drawn by its type. Whoever
 * is writing appears in a row below them, inside the same scrolled content. What only the bubbles
 * need is collected from the props and handed on unread.
 */
interface MessageListProps
  extends Pick<Thread, 'messages' | 'typing' | 'loading' | 'error' | 'hasOlder' | 'loadingOlder'>,
    Omit<BubbleProps, 'message' | 'mine' | 'showMeta'> {
  /**
   * While this is null, threadItems counts no message as the user's own.
   */
  meId: string | null
  /** Says how to begin, in a conversation without messages. */
  emptyHint: string
  /**
   * Offered only while hasOlder is true and the messages themselves are shown.
   */
  onLoadOlder: () => void
  onReload: () => void
}

/** Stays the same when a message of the user's own is confirmed and gets another id. */
const lastingIdOf = (message: ThreadMessage | undefined) => message?.clientId ?? message?.id

export function MessageList({
  messages,
  meId,
  typing,
  loading,
  error,
  hasOlder,
  loadingOlder,
  emptyHint,
  onLoadOlder,
  onReload,
  ...bubble
}: MessageListProps) {
  // Undefined in an empty conversation, which then has no last id and no last message of the
  // user's own. When a message with client id ab changes its id from local:ab to the service's,
  // lastId remains ab, so the confirmation doesn't look like another new message.
  const last = messages.at(-1)
  // Keeps the newest message in sight, unless the user reads further up.
  const pinned = usePinned({
    firstId: messages[0]?.id,
    lastId: lastingIdOf(last),
    isLastOwn: last !== undefined && last.authorId === meId,
  })
  return (
    <div
      ref={pinned.scroller}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
      tabIndex={0}
      role="log"
      aria-label="Messages"
      className={styles.list}
      onScroll={pinned.onScroll}
    >
      <div ref={pinned.content} className={styles.content}>
        {loading || error || messages.length === 0 ? (
          <NoMessages loading={loading} error={error} emptyHint={emptyHint} onReload={onReload} />
        ) : (
          <>
            {hasOlder && (
              <Button
                size="sm"
                variant="ghost"
                loading={loadingOlder}
                className={styles.older}
                onClick={onLoadOlder}
              >
                Load earlier messages
              </Button>
            )}
            {threadItems(messages, meId).map(item => (
              <Item key={item.key} item={item} bubble={bubble} />
            ))}
          </>
        )}
        {!loading && !error && typing.length > 0 && <TypingRow typing={typing} />}
      </div>
    </div>
  )
}

/**
 * The order of the checks matters: loading hides an earlier error, and the hint for an empty
 * conversation appears only once it is known to be empty. The same condition in the list puts
 * loading and errors in place of messages that are already there.
 */
function NoMessages({
  loading,
  error,
  emptyHint,
  onReload,
}: Pick<MessageListProps, 'loading' | 'error' | 'emptyHint' | 'onReload'>) {
  if (loading) return <Loading className={styles.middle}>Loading messages…</Loading>
  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title="Couldn’t load the conversation"
        description={error}
        actions={
          <Button variant="primary" icon={RotateCw} onClick={onReload}>
            Try again
          </Button>
        }
        className={styles.middle}
      />
    )
  }
  return (
    <EmptyState
      icon={MessageSquare}
      title="No messages yet"
      description={emptyHint}
      className={styles.middle}
    />
  )
}

interface ItemProps {
  item: ThreadItem
  /**
   * The same for every row. What differs from message to message comes from the item.
   */
  bubble: Omit<BubbleProps, 'message' | 'mine' | 'showMeta'>
}

function Item({ item, bubble }: ItemProps) {
  switch (item.type) {
    case 'day':
      return (
        // biome-ignore lint/a11y/useSemanticElements: it has words, a rule has none
        <div role="separator" aria-label={item.label} className={styles.day}>
          {item.label}
        </div>
      )
    case 'event': {
      // The time is part of the line, because events have no author and time above them as bubbles
      // do.
      const words = `${item.message.text} · ${clockTime(item.message.createdAt)}`
      return (
        <div title={words} className={styles.event}>
          <Icon icon={Check} size={13} />
          <span className={styles.cut}>{words}</span>
        </div>
      )
    }
    case 'message':
      // Bubble is memoized and compares its props one by one. The bubble object is a new one at
      // each render of the list, so it is spread here: passed whole, it would make every message
      // draw again.
      return <Bubble {...bubble} message={item.message} mine={item.mine} showMeta={item.showMeta} />
  }
}

/**
 * Needs at least one person, since the avatar takes the first name without a check; the list draws
 * this row only then. With Ana and Ben writing, the label reads "Ana, Ben typing", the avatar is
 * Ana's, and the count of two stands beside the dots. One person gets no count.
 */
function TypingRow({ typing }: Pick<Thread, 'typing'>) {
  const names = typing.map(({ displayName }) => displayName)
  return (
    <div role="img" aria-label={`${names.join(', ')} typing`} className={cx(styles.message, styles.first)}>
      <div className={styles.author}>
        <TeamAvatar name={names[0]!} size="md" aria-hidden />
      </div>
      <TypingDots />
      {names.length > 1 && (
        <span className={styles.typists}>{counted(names.length, 'person', 'people')} typing</span>
      )}
    </div>
  )
}
