/**
 * The conversation with each teammate, as this window knows it. It outlives its drawer: a turn takes minutes, and whoever
 * comes back finds it still under way, or its answer.
 */
import type { Result } from '../../../main/core/result'
import type { TalkThread, TalkThreadMessage } from '../../../main/team/records'
import { apiCacheScope, ask } from '../../ui/data'
import { type SharedValue, sharedValue } from '../../ui/data/shared-value'

interface Conversation {
  /** Null until the thread has been read. */
  messages: readonly TalkThreadMessage[] | null
  loading: boolean
  resetting: boolean
  error: string | null
  /** What the teammate is answering. */
  turn: Turn | null
}

interface Turn {
  message: TalkThreadMessage
  /** What was there before. The thread may be read again in the middle of the turn, and has the message by then. */
  before: ReadonlySet<string>
}

const NEW: Conversation = { messages: null, loading: true, resetting: false, error: null, turn: null }

const conversations = new Map<string, SharedValue<Conversation>>()

/** For the user and the workspace of this moment. */
export function conversationWith(teammateId: string): SharedValue<Conversation> {
  const key = `${apiCacheScope()} ${teammateId}`
  const known = conversations.get(key) ?? sharedValue(NEW)
  conversations.set(key, known)
  return known
}

const change = (conversation: SharedValue<Conversation>, more: Partial<Conversation>) =>
  conversation.set({ ...conversation.get(), ...more })

export async function load(teammateId: string): Promise<void> {
  const conversation = conversationWith(teammateId)
  const { messages: shown } = conversation.get()
  change(conversation, { loading: shown === null })
  const read = await ask(
    () => window.plovin!.agenticTeam.thread(teammateId),
    'Couldn’t load the conversation.',
  )
  // A turn that has ended meanwhile, or a new session, has brought a newer thread.
  if (conversation.get().messages !== shown) return
  change(conversation, {
    loading: false,
    ...(read.ok ? { messages: read.data.messages, error: null } : { error: read.error.message }),
  })
}

/** `giveBack` gets the words back that never arrived. False: they didn't. */
export async function send(teammateId: string, text: string, giveBack: () => void): Promise<boolean> {
  const conversation = conversationWith(teammateId)
  const now = new Date()
  const message: TalkThreadMessage = {
    id: `pending:${now.getTime()}`,
    threadId: '',
    author: 'user',
    authorId: '',
    text,
    createdAt: now.toISOString(),
  }
  const before = new Set(conversation.get().messages?.map(({ id }) => id))
  change(conversation, { turn: { message, before }, error: null })
  const answered = await ask(
    () => window.plovin!.agenticTeam.talk(teammateId, text),
    'Couldn’t send the message.',
  )
  if (!answered.ok) giveBack()
  change(conversation, { turn: null, ...outcome(answered) })
  return answered.ok
}

export async function reset(teammateId: string): Promise<void> {
  const conversation = conversationWith(teammateId)
  change(conversation, { resetting: true, error: null })
  const begun = await ask(
    () => window.plovin!.agenticTeam.resetTalk(teammateId),
    'Couldn’t start a new session.',
  )
  change(conversation, { resetting: false, ...outcome(begun) })
}

const outcome = (answer: Result<TalkThread>): Partial<Conversation> =>
  answer.ok ? { messages: answer.data.messages, loading: false } : { error: answer.error.message }

/** What is on its way stands at the end, until the thread has it. */
export function shownMessages({ messages, turn }: Conversation): readonly TalkThreadMessage[] {
  const said = messages ?? []
  const arrived =
    !turn ||
    said.some(
      ({ id, author, text }) => author === 'user' && text === turn.message.text && !turn.before.has(id),
    )
  return arrived ? said : [...said, turn.message]
}
