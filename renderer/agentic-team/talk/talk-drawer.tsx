/** The conversation with one AI teammate: it answers, changes documents, and passes on the user's approval. */
import { MessageSquarePlus } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { TalkActivity, TalkThreadMessage, Teammate } from '../../../main/team/records'
import { useApi, useOnReconnect, usePolling } from '../../ui/data'
import { useShared } from '../../ui/data/shared-value'
import { Button, ConfirmDialog, Drawer, InlineAlert, Loading, useFollowing } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { ApproveStage } from './approve-stage'
import { nextSpeech, stopTalkAudio } from './audio'
import { conversationWith, load, reset, send, shownMessages } from './conversation'
import styles from './talk.module.css'
import { TalkComposer } from './talk-composer'
import { TalkMessage, TalkTyping } from './talk-message'

export interface TalkDrawerProps {
  teammate: Pick<Teammate, 'id' | 'name' | 'roleTitle'>
  onClose: () => void
  /** After each turn: the teammate may wait for somebody now, or its stage be approved. */
  onTurn?: () => void
}

/** Each teammate has a drawer of its own. */
export const TalkDrawer = (props: TalkDrawerProps) => <Talk key={props.teammate.id} {...props} />

function Talk({ teammate, onClose, onTurn }: TalkDrawerProps) {
  const { id, name, roleTitle } = teammate
  const conversation = useShared(conversationWith(id))
  const { loading, resetting, error, turn } = conversation
  const messages = shownMessages(conversation)
  const { activity, isHeard } = useActivity(id, turn !== null)
  // The window was reloaded in the middle of a turn, or a colleague has asked: the answer comes all the same.
  const isAwaited = !turn && isUnanswered(messages.at(-1))
  usePolling(() => void load(id), { everyMs: LOOK_MS, isActive: isAwaited })
  const { writerOf, askerOf, othersWrote } = useWriters(messages)
  const mayApprove = useWorkspace().me?.permissions.canApproveDocuments ?? false
  const [asking, setAsking] = useState(false)
  const [listeningId, setListeningId] = useState<string | null>(null)
  const onListening = useCallback(
    (message: string, listening: boolean) =>
      setListeningId(last => {
        if (listening) return message
        if (last === message) return null
        return last
      }),
    [],
  )
  const { end, follow } = useFollowing(`${messages.length} ${turn !== null} ${JSON.stringify(activity)}`)

  useEffect(() => {
    void load(id)
    return () => {
      nextSpeech()
      stopTalkAudio()
    }
  }, [id])

  useOnReconnect(useCallback(() => void load(id), [id]))

  // The user who opens a conversation writes next.
  const opened = useRef(false)
  const takeFocus = useCallback((drawer: HTMLElement | null) => {
    if (!drawer || opened.current) return
    opened.current = true
    const field = drawer.querySelector<HTMLElement>('textarea:enabled') ?? drawer
    field.focus({ preventScroll: true })
  }, [])

  async function say(text: string, giveBack: () => void) {
    follow(true)
    if (await send(id, text, giveBack)) onTurn?.()
  }
  async function begin() {
    await reset(id)
    setAsking(false)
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
          onClick={() => (othersWrote ? setAsking(true) : void begin())}
        />
      }
      footer={
        <div className={styles.foot}>
          {mayApprove && <ApproveStage teammateId={id} busy={turn !== null} onApproved={onTurn} />}
          <TalkComposer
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
      {error && !asking && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div
        ref={end.bodyRef}
        onScroll={end.onBodyScroll}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
        tabIndex={0}
        role="log"
        aria-label={`Conversation with ${name}`}
        className={styles.list}
      >
        {loading && !turn ? (
          <Loading className={styles.middle}>Loading the conversation…</Loading>
        ) : (
          messages.length === 0 &&
          !error &&
          !resetting && (
            <p className={styles.empty}>
              Ask {name} about the current stage. They’ll help you decide.
              {mayApprove &&
                ' If you tell them to approve, that’s your approval. You’re asked to confirm it first.'}
            </p>
          )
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
        {(turn || (isAwaited && isHeard)) && <TalkTyping name={name} activity={activity} />}
        {resetting && <Loading>Starting a new session…</Loading>}
      </div>
      {asking && (
        <ConfirmDialog
          icon={MessageSquarePlus}
          title="Start a new session?"
          confirm="Delete and start anew"
          busy={resetting}
          error={error}
          onClose={() => setAsking(false)}
          onConfirm={() => void begin()}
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

const LOOK_MS = 5000
/** What has no answer by then gets none. */
const LONGEST_TURN_MS = 30 * 60_000

const isUnanswered = (last: TalkThreadMessage | undefined): boolean =>
  last?.author === 'user' && Date.now() - Date.parse(last.createdAt) < LONGEST_TURN_MS

const THINKING: TalkActivity = { phase: 'thinking' }

/** What the teammate does in the turn that is running. */
function useActivity(teammateId: string, running: boolean) {
  const [activity, setActivity] = useState(THINKING)
  const [isHeard, setHeard] = useState(false)
  useEffect(
    () =>
      window.plovin!.agenticTeam.onTalkActivity(event => {
        if (event.teammateId !== teammateId) return
        setActivity(event.activity)
        setHeard(true)
      }),
    [teammateId],
  )
  // The next turn begins with thinking again.
  const [ran, setRan] = useState(running)
  if (ran !== running) {
    setRan(running)
    setActivity(THINKING)
  }
  return { activity, isHeard }
}

/** The thread is the workspace's: other members may have written in it. */
function useWriters(messages: readonly TalkThreadMessage[]) {
  const { me } = useWorkspace()
  const ownId = me?.membership?.id
  const isOthers = ({ author, authorId }: TalkThreadMessage) =>
    author === 'user' && authorId !== '' && ownId !== undefined && authorId !== ownId
  const othersWrote = messages.some(isOthers)
  const team = useApi('team.overview', othersWrote && (() => window.plovin!.team.overview()))
  const writers = useMemo(() => {
    const you = { name: me?.user.displayName || 'You', isYou: true }
    const unknown = { name: team.loading ? 'A colleague' : 'A former member', isYou: false }
    const others = team.data?.members.map(
      ({ id, displayName }) => [id, { name: displayName, isYou: false }] as const,
    )
    return { you, unknown, others: new Map(others) }
  }, [me, team.data, team.loading])
  const byId = useMemo(() => new Map(messages.map(message => [message.id, message])), [messages])
  const writerOf = (message: TalkThreadMessage) =>
    isOthers(message) ? (writers.others.get(message.authorId) ?? writers.unknown) : writers.you
  return {
    othersWrote,
    writerOf,
    /** A teammate's words come from the computer of whoever asked. */
    askerOf({ answers }: TalkThreadMessage) {
      const question = byId.get(answers ?? '')
      return question && isOthers(question) ? writerOf(question).name : null
    },
  }
}
