/**
 * The conversations with AI teammates, kept in this window also while their drawer is closed. An answer can take minutes:
 * when the user comes back, it is still being waited for, or there.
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
  /** The message that the teammate is answering now. */
  turn: Turn | null
}

interface Turn {
  message: TalkThreadMessage
  /**
   * The ids of all earlier messages. If the thread is read during the turn, it has the user's message already, under
   * another id: these tell it from an earlier one with the same words.
   */
  earlierIds: ReadonlySet<string>
}

const NEW: Conversation = { messages: null, loading: true, resetting: false, error: null, turn: null }

const conversations = new Map<string, SharedValue<Conversation>>()

/** The conversation of the current user, in the current workspace. */
export function conversationWith(teammateId: string): SharedValue<Conversation> {
  const key = `${apiCacheScope()} ${teammateId}`
  const conversation = conversations.get(key) ?? sharedValue(NEW)
  conversations.set(key, conversation)
  return conversation
}

const change = (conversation: SharedValue<Conversation>, more: Partial<Conversation>) =>
  conversation.set({ ...conversation.get(), ...more })

export async function load(teammateId: string): Promise<void> {
  const conversation = conversationWith(teammateId)
  const { messages: shownBefore } = conversation.get()
  change(conversation, { loading: shownBefore === null })
  const answer = await ask(
    () => window.plovin!.agenticTeam.thread(teammateId),
    'Couldn’t load the conversation.',
  )
  // A turn has ended meanwhile, or a new session was begun: either has brought a newer thread.
  if (conversation.get().messages !== shownBefore) return

  change(conversation, {
    loading: false,
    ...(answer.ok ? { messages: answer.data.messages, error: null } : { error: answer.error.message }),
  })
}

/** Answers whether the teammate has answered. If not, `giveBack` is called, so that the user gets their words back. */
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
  const earlierIds = new Set(conversation.get().messages?.map(({ id }) => id))
  change(conversation, { turn: { message, earlierIds }, error: null })

  const answer = await ask(
    () => window.plovin!.agenticTeam.talk(teammateId, text),
    'Couldn’t send the message.',
  )
  if (!answer.ok) giveBack()
  change(conversation, { turn: null, ...outcome(answer) })
  return answer.ok
}

/** Begins a new session, which deletes the conversation. */
export async function reset(teammateId: string): Promise<void> {
  const conversation = conversationWith(teammateId)
  change(conversation, { resetting: true, error: null })
  const answer = await ask(
    () => window.plovin!.agenticTeam.resetTalk(teammateId),
    'Couldn’t start a new session.',
  )
  change(conversation, { resetting: false, ...outcome(answer) })
}

const outcome = (answer: Result<TalkThread>): Partial<Conversation> =>
  answer.ok ? { messages: answer.data.messages, loading: false } : { error: answer.error.message }

/** The messages of the thread, with the user's latest at the end until the thread has it, too. */
export function shownMessages({ messages, turn }: Conversation): readonly TalkThreadMessage[] {
  const threadMessages = messages ?? []
  if (!turn) return threadMessages
  const hasArrived = threadMessages.some(
    ({ id, author, text }) => author === 'user' && text === turn.message.text && !turn.earlierIds.has(id),
  )
  return hasArrived ? threadMessages : [...threadMessages, turn.message]
}
