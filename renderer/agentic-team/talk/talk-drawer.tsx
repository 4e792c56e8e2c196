/** The conversation with one AI teammate: it answers, changes documents, and passes on the user's approval. */
import { MessageSquarePlus } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { TalkActivity, TalkThreadMessage, Teammate } from '../../../main/team/records'
import { useOnReconnect, usePolling } from '../../ui/data'
import { useShared } from '../../ui/data/shared-value'
import { Button, ConfirmDialog, Drawer, InlineAlert, Loading, useFollowing } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { ApproveStage } from './approve-stage'
import { nextSpeech, stopTalkAudio } from './audio'
import { conversationWith, load, reset, send, shownMessages } from './conversation'
import styles from './talk.module.css'
import { TalkComposer } from './talk-composer'
import { TalkMessage, TalkTyping } from './talk-message'
import { useWriters } from './writers'

/** How often the thread is read while an answer is waited for that was asked for elsewhere. */
const ANSWER_POLL_MS = 5000
/** A message without an answer by then gets none any more. */
const LONGEST_TURN_MS = 30 * 60_000

export interface TalkDrawerProps {
  teammate: Pick<Teammate, 'id' | 'name' | 'roleTitle'>
  onClose: () => void
  /** Called after each answer, and after an approval: the teammate may wait for somebody now, or its stage be done. */
  onTurn?: () => void
}

/** The key gives each teammate a drawer of its own. */
export const TalkDrawer = (props: TalkDrawerProps) => <Talk key={props.teammate.id} {...props} />

function Talk({ teammate, onClose, onTurn }: TalkDrawerProps) {
  const { id, name, roleTitle } = teammate
  const conversation = useShared(conversationWith(id))
  const { loading, resetting, error, turn } = conversation
  const messages = shownMessages(conversation)
  const { activity, hasActivity } = useActivity(id, turn !== null)

  // The window was reloaded during a turn, or a colleague has asked: the answer is only found by reading the thread.
  const isAnswerDue = !turn && isUnanswered(messages.at(-1))
  usePolling(() => void load(id), { everyMs: ANSWER_POLL_MS, isActive: isAnswerDue })

  const { writerOf, askerOf, hasOtherWriters } = useWriters(messages)
  const canApprove = useWorkspace().me?.permissions.canApproveDocuments ?? false
  const [asksToReset, setAsksToReset] = useState(false)
  const { listeningId, onListening } = useListening()
  const takeFocus = useFocusOnOpening()
  const { end, follow } = useFollowing(`${messages.length} ${turn !== null} ${JSON.stringify(activity)}`)

  useEffect(() => {
    void load(id)
    return () => {
      // A message that is still being made into speech isn't played any more.
      nextSpeech()
      stopTalkAudio()
    }
  }, [id])
  useOnReconnect(useCallback(() => void load(id), [id]))

  async function say(text: string, giveBack: () => void) {
    follow(true)
    if (await send(id, text, giveBack)) onTurn?.()
  }
  async function beginSession() {
    await reset(id)
    setAsksToReset(false)
  }

  return (
    <Drawer
      ref={takeFocus}
      tabIndex={-1}
      title={name}
      subtitle={roleTitle}
      onClose={onClose}
      actions={
        <Button
          size="sm"
          variant="ghost"
          icon={MessageSquarePlus}
          aria-label="New session"
          title="New session"
          disabled={messages.length === 0 || turn !== null || resetting}
          onClick={() => (hasOtherWriters ? setAsksToReset(true) : void beginSession())}
        />
      }
      footer={
        <div className={styles.foot}>
          {canApprove && <ApproveStage teammateId={id} busy={turn !== null} onApproved={onTurn} />}
          <TalkComposer
            // A new composer reads the draft again, which has the text of a message that couldn’t be sent.
            key={turn ? 'waits' : 'writes'}
            teammateId={id}
            name={name}
            busy={turn !== null}
            onSend={say}
          />
        </div>
      }
      className={styles.drawer}
    >
      {error && !asksToReset && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div
        ref={end.bodyRef}
        onScroll={end.onBodyScroll}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
        tabIndex={0}
        role="log"
        aria-label={`Conversation with ${name}`}
        className={styles.list}
      >
        {loading && !turn && <Loading className={styles.middle}>Loading the conversation…</Loading>}
        {!loading && messages.length === 0 && !error && !resetting && (
          <p className={styles.empty}>
            Ask {name} about the current stage. They’ll help you decide.
            {canApprove &&
              ' If you tell them to approve, that’s your approval. You’re asked to confirm it first.'}
          </p>
        )}
        {messages.map(message => (
          <TalkMessage
            key={message.id}
            teammate={teammate}
            message={message}
            writer={writerOf(message)}
            to={askerOf(message)}
            pending={message === turn?.message}
            listening={message.id === listeningId}
            onListening={onListening}
          />
        ))}
        {(turn || (isAnswerDue && hasActivity)) && <TalkTyping name={name} activity={activity} />}
        {resetting && <Loading>Starting a new session…</Loading>}
      </div>
      {asksToReset && (
        <ConfirmDialog
          icon={MessageSquarePlus}
          title="Start a new session?"
          confirm="Delete and start anew"
          busy={resetting}
          error={error}
          onClose={() => setAsksToReset(false)}
          onConfirm={() => void beginSession()}
        >
          <p>
            Others have written to {name} here too. A new session deletes the whole conversation, for
            everybody.
          </p>
        </ConfirmDialog>
      )}
    </Drawer>
  )
}

const isUnanswered = (last: TalkThreadMessage | undefined): boolean =>
  last?.author === 'user' && Date.now() - Date.parse(last.createdAt) < LONGEST_TURN_MS

/** Which message is being read aloud. */
function useListening() {
  const [listeningId, setListeningId] = useState<string | null>(null)
  const onListening = useCallback(
    (messageId: string, isListening: boolean) =>
      setListeningId(last => {
        if (isListening) return messageId
        // Another message may have taken its place meanwhile.
        return last === messageId ? null : last
      }),
    [],
  )
  return { listeningId, onListening }
}

/** Puts the focus in the field for messages when the drawer opens, so that the user can write at once. */
function useFocusOnOpening() {
  const hasOpened = useRef(false)
  return useCallback((drawer: HTMLElement | null) => {
    if (!drawer || hasOpened.current) return
    hasOpened.current = true
    const field = drawer.querySelector<HTMLElement>('textarea:enabled') ?? drawer
    field.focus({ preventScroll: true })
  }, [])
}

const THINKING: TalkActivity = { phase: 'thinking' }

/** What the teammate does in the running turn. `hasActivity` is false until it has been heard of. */
function useActivity(teammateId: string, isRunning: boolean) {
  const [activity, setActivity] = useState(THINKING)
  const [hasActivity, setHasActivity] = useState(false)
  useEffect(
    () =>
      window.plovin!.agenticTeam.onTalkActivity(event => {
        if (event.teammateId !== teammateId) return
        setActivity(event.activity)
        setHasActivity(true)
      }),
    [teammateId],
  )
  // The next turn begins with thinking again.
  const [wasRunning, setWasRunning] = useState(isRunning)
  if (wasRunning !== isRunning) {
    setWasRunning(isRunning)
    setActivity(THINKING)
  }
  return { activity, hasActivity }
}
