/** One message of the conversation with an AI teammate. The teammate's own can be copied and read aloud. */
import { Check, Copy, Square, Volume2 } from 'lucide-react'
import { memo, useState } from 'react'
import type { TalkActivity, TalkThreadMessage, Teammate } from '../../../main/team/records'
import { TeamAvatar, TypingDots } from '../../team/common'
import { ask, useCopied } from '../../ui/data'
import { conversationTime } from '../../ui/format'
import { Avatar, Button, cx } from '../../ui/kit'
import { Markdown } from '../../ui/markdown'
import { activityLabel } from './activity-label'
import { isLastSpeech, nextSpeech, playTalkAudio, stopTalkAudio } from './audio'
import styles from './talk.module.css'

interface TalkMessageProps {
  teammate: Pick<Teammate, 'name'>
  message: TalkThreadMessage
  /** The member who has written it, if it isn't the teammate's. */
  writer: { name: string; isYou: boolean }
  /** The name of the member whom the teammate answers. Null if that is the user. */
  to: string | null
  /** The message was sent, and the teammate is answering it. */
  pending: boolean
  /** It is being read aloud. */
  listening: boolean
  /**
   * Takes the id, so that the drawer can hand the same function to all messages.
   */
  onListening: (id: string, listening: boolean) => void
}

/**
 * Each activity in a turn renders the drawer again, and `memo` spares the messages whose props are
 * identical. That holds only while `writer` and `onListening` keep their identity, as `useWriters`
 * and `useListening` see to. An object made anew on each render would undo it.
 */
export const TalkMessage = memo(function TalkMessage({
  teammate: { name },
  message: { id, author, text, createdAt },
  writer,
  to,
  pending,
  listening,
  onListening,
}: TalkMessageProps) {
  // Decides how the text is shown. A member's stays plain, with any Markdown signs as typed, while
  // the teammate's is rendered as Markdown and gets the buttons.
  const isFromMember = author === 'user'
  // Only the label becomes “You”. The avatar still gets the writer's name.
  const memberName = writer.isYou ? 'You' : writer.name
  return (
    <article className={cx(styles.message, pending && styles.pending)}>
      <header className={styles.author}>
        {isFromMember ? (
          <TeamAvatar name={writer.name} you={writer.isYou} size="sm" aria-hidden />
        ) : (
          <Avatar name={name} kind="agent" size="sm" aria-hidden />
        )}
        <strong className={styles.name}>{isFromMember ? memberName : name}</strong>
        {to && <span className={styles.to}>to {to}</span>}
        <time dateTime={createdAt} className={styles.time}>
          {conversationTime(createdAt, Date.now())}
        </time>
      </header>
      {isFromMember ? (
        <p className={cx(styles.bubble, writer.isYou && styles.mine)}>{text}</p>
      ) : (
        <>
          <Markdown variant="compact" source={text} className={styles.reply} />
          <TalkMessageActions
            text={text}
            listening={listening}
            onListening={isListening => onListening(id, isListening)}
          />
        </>
      )}
    </article>
  )
})

interface TalkMessageActionsProps {
  text: string
  /**
   * Comes from the drawer instead of being state here, because a reply that begins to play must
   * turn the button of the previous one back to “Listen”.
   */
  listening: boolean
  onListening: (listening: boolean) => void
}

function TalkMessageActions({ text, listening, onListening }: TalkMessageActionsProps) {
  const { copied, copy } = useCopied()
  // Separate from `listening`: while this clip is fetched, another reply may still be playing.
  const [isFetching, setIsFetching] = useState(false)
  const [error, setError] = useState<string | null>(null)

  /** Reads the text aloud, or stops that. */
  async function toggleSpeech() {
    // Taken before anything else, also when stopping, so that requests begun earlier are no longer
    // the last. If one reply plays while a second is fetched, stopping the first keeps the second
    // from starting.
    const request = nextSpeech()
    if (listening) {
      stopTalkAudio()
      return onListening(false)
    }

    setError(null)
    setIsFetching(true)
    const clip = await ask(() => window.plovin!.agenticTeam.speak(text), 'Couldn’t read this aloud.')
    // Comes before the check below, so that the button of a request that was given up stops
    // loading too.
    setIsFetching(false)
    // The user has stopped it or clicked on another message meanwhile.
    if (!isLastSpeech(request)) return
    // Stands after that check, so a request that was given up shows no error either.
    if (!clip.ok) return setError(clip.error.message)
    // Must come before playing: if the sound ended at once, its `false` would otherwise be
    // overwritten by this `true`, and the button would stay at “Stop”. A `false` that comes after
    // another reply has taken over does no harm, since the drawer compares the ids.
    onListening(true)
    playTalkAudio(clip.data, () => onListening(false))
  }

  return (
    <>
      <div className={styles.actions}>
        <Button
          size="sm"
          variant="ghost"
          icon={copied ? Check : Copy}
          aria-label="Copy"
          onClick={() => void copy(text)}
        >
          {copied ? 'Copied' : 'Copy'}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          icon={listening ? Square : Volume2}
          loading={isFetching}
          onClick={() => void toggleSpeech()}
        >
          {listening ? 'Stop' : 'Listen'}
        </Button>
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  )
}

interface TalkTypingProps {
  name: string
  activity: TalkActivity
}

/** Shown while the teammate answers: what it is doing. */
export function TalkTyping({ name, activity }: TalkTypingProps) {
  // One label serves as the name of the status, the visible text and the tooltip, so the three
  // can't differ.
  const label = activityLabel(name, activity)
  return (
    <div role="status" aria-label={label} className={styles.message}>
      <div className={styles.author}>
        <Avatar name={name} kind="agent" size="sm" aria-hidden />
        <strong className={styles.name}>{name}</strong>
      </div>
      <div className={styles.typing}>
        <TypingDots />
        <span title={label} className={styles.activity}>
          {label}
        </span>
      </div>
    </div>
  )
}
