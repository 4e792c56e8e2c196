/**
 * The messages of the open conversation: those loaded from the service, without a gap between them, and those that the
 * user has written since. New messages are asked for from the last loaded one on, never from one that was written here:
 * what others wrote at the same moment would be missed.
 */
import {
  type Dispatch,
  type SetStateAction,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { MessagePage, TeamMessage } from '../../../../main/team/records'
import {
  apiCacheScope,
  ask,
  readApiCache,
  trackCachedRefresh,
  useOnReconnect,
  useOnReturn,
  useVisible,
  writeApiCache,
} from '../../../ui/data'
import { dropApiCache } from '../../../ui/data/response-cache'
import { useKeptList } from '../kept-list'
import { mergeMessages, type ThreadMessage } from './messages'
import { type ComposerItem, deliver, discard, dropLoaded, type Me, outboxOf, send } from './outbox'

/** How often new messages are asked for. */
const THREAD_POLL_MS = 4000
/** How often others are told at most that the user is typing. */
const TYPING_EVERY_MS = 4000
/** How many messages are loaded at once. */
const PAGE_SIZE = 50
/** How many new messages are loaded at once, while catching up with them. */
const NEW_PAGE_SIZE = 100

/** Where the messages of a conversation are kept between two visits. */
const threadKey = (conversationId: string) => `team.thread.${conversationId}`

interface LoadedMessages {
  messages: TeamMessage[]
  hasOlder: boolean
  olderCursor: string | null
}

interface ThreadState extends LoadedMessages {
  loading: boolean
  error: string | null
  /** Whether the messages were loaded since the conversation was opened. Before that, they are from an earlier visit. */
  isFresh: boolean
  loadingOlder: boolean
  typing: MessagePage['typing']
  /** The id of the newest message that isn't marked as read yet. */
  unreadId: string | null
}

type SetThreadState = Dispatch<SetStateAction<ThreadState>>

const EMPTY: ThreadState = {
  messages: [],
  hasOlder: false,
  olderCursor: null,
  loading: false,
  error: null,
  isFresh: false,
  loadingOlder: false,
  typing: [],
  unreadId: null,
}

/** Shows the messages of the last visit until there is an answer. */
function firstState(conversationId: string): ThreadState {
  const cached = readApiCache<LoadedMessages>(threadKey(conversationId))
  return { ...EMPTY, ...cached, loading: !cached }
}

export interface Thread
  extends Pick<ThreadState, 'loading' | 'error' | 'hasOlder' | 'loadingOlder' | 'typing'> {
  messages: ThreadMessage[]
  loadOlder: () => Promise<void>
  send: (text: string, items: readonly ComposerItem[]) => Promise<boolean>
  retry: (clientId: string) => Promise<boolean>
  discard: (clientId: string) => void
  reload: () => void
  notifyTyping: () => void
}

/** Belongs to one conversation: give the component that uses it the conversation's id as key. */
export function useThread(id: string, me: Me | null): Thread {
  const [state, setState] = useState(() => firstState(id))
  const { messages: loadedMessages, loading, error } = state
  const unsent = useKeptList(outboxOf(id))
  const messages = useMemo(
    () => mergeMessages<ThreadMessage>(unsent, loadedMessages),
    [unsent, loadedMessages],
  )
  // Only after the loaded messages are drawn: otherwise a message would be gone for a moment.
  useEffect(() => dropLoaded(id, loadedMessages), [id, loadedMessages])

  const reload = useNewestPage(id, setState)
  usePolling({ id, meId: me?.id, loadedMessages, isReady: !loading && !error, setState })
  useMarkingRead(id, state.unreadId, setState)
  const typingNotice = useTypingNotice(id)

  async function loadOlder() {
    const { olderCursor, loadingOlder } = state
    if (!olderCursor || loadingOlder) return
    setState(last => ({ ...last, loadingOlder: true }))
    const answer = await ask(() =>
      window.plovin!.team.messages(id, { before: olderCursor, limit: PAGE_SIZE }),
    )
    setState(last => {
      // The list was loaded anew meanwhile, and this page doesn't join on to it any more.
      const isOutdated = last.olderCursor !== olderCursor
      if (!answer.ok || isOutdated) return { ...last, loadingOlder: false }
      const { messages: older, hasMore, nextCursor } = answer.data
      return {
        ...last,
        messages: mergeMessages(last.messages, older),
        hasOlder: hasMore,
        olderCursor: nextCursor,
        loadingOlder: false,
      }
    })
  }

  return {
    messages,
    loading,
    error,
    hasOlder: state.hasOlder,
    loadingOlder: state.loadingOlder,
    typing: state.typing,
    loadOlder,
    reload,
    async send(text, items) {
      typingNotice.reset()
      return me !== null && send(id, me, text, items)
    },
    retry: clientId => deliver(id, clientId),
    discard: clientId => discard(id, clientId),
    notifyTyping: typingNotice.send,
  }
}

/** Loads the newest messages at first and after a break of the connection. Answers a function that does so again. */
function useNewestPage(id: string, setState: SetThreadState): () => void {
  /** How often the messages were to be loaded again. Each time it rises, they are. */
  const [reloadCount, setReloadCount] = useState(0)

  const load = useEffectEvent(async (isCurrent: () => boolean) => {
    const key = threadKey(id)
    const scope = apiCacheScope()
    const refreshed = trackCachedRefresh(key)
    const answer = await ask(
      () => window.plovin!.team.messages(id, { limit: PAGE_SIZE }),
      'Couldn’t load the conversation.',
    )
    refreshed()
    if (!isCurrent()) return

    if (!answer.ok) {
      // Messages from before stay readable, unless the conversation isn't the user's any more.
      const isGone = answer.error.code === 'not_found'
      if (isGone) dropApiCache(key, scope)
      return setState(last =>
        last.messages.length && !isGone
          ? { ...last, loading: false }
          : { ...EMPTY, error: answer.error.message },
      )
    }

    const { messages: newest, hasMore, nextCursor, typing } = answer.data
    const page: LoadedMessages = { messages: newest, hasOlder: hasMore, olderCursor: nextCursor }
    writeApiCache(key, page, scope)
    setState(last => {
      // Older messages that the user has loaded stay, as long as nothing is missing between them and the new page.
      const joinsOn = last.isFresh && overlap(last.messages, newest)
      return {
        ...last,
        ...(joinsOn ? { messages: mergeMessages(last.messages, newest) } : page),
        loading: false,
        error: null,
        isFresh: true,
        typing,
        unreadId: newest.at(-1)?.id ?? null,
      }
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload loads anew
  useEffect(() => {
    let isCurrent = true
    void load(() => isCurrent)
    return () => {
      isCurrent = false
    }
  }, [reloadCount])

  const reload = useCallback(() => {
    setState(last => ({ ...last, loading: !last.messages.length, error: null }))
    setReloadCount(last => last + 1)
  }, [setState])
  useOnReconnect(reload)
  return reload
}

function overlap(list: readonly TeamMessage[], page: readonly TeamMessage[]) {
  const ids = new Set(list.map(({ id }) => id))
  return page.some(({ id }) => ids.has(id))
}

interface PollingOptions {
  id: string
  meId: string | undefined
  loadedMessages: readonly TeamMessage[]
  /** False while the conversation is loading, and after that has failed. */
  isReady: boolean
  setState: SetThreadState
}

/** Asks for new messages every few seconds while the window can be seen, and when the user returns to it. */
function usePolling({ id, meId, loadedMessages, isReady, setState }: PollingOptions) {
  /** Loads all new messages, page by page. */
  async function poll(isOpen: () => boolean) {
    let after = loadedMessages.at(-1)?.cursor
    for (;;) {
      const query = after ? { after, limit: NEW_PAGE_SIZE } : { limit: PAGE_SIZE }
      const answer = await ask(() => window.plovin!.team.messages(id, query))
      if (!isOpen()) return
      // Without an answer, nobody knows who is still typing.
      if (!answer.ok) return setState(last => ({ ...last, typing: [] }))

      const { messages: newer, hasMore, nextCursor, typing } = answer.data
      if (!newer.length) return setState(last => ({ ...last, typing }))

      // In a conversation that was empty, these are also the oldest messages that are loaded.
      const olderPage = after ? {} : { hasOlder: hasMore, olderCursor: nextCursor }
      const newestOfOthers = newer.findLast(({ authorId }) => authorId !== meId)
      setState(last => ({
        ...last,
        ...olderPage,
        messages: mergeMessages(last.messages, newer),
        typing,
        unreadId: newestOfOthers?.id ?? last.unreadId,
      }))
      if (!after || newer.length < NEW_PAGE_SIZE) return
      after = newer.at(-1)!.cursor
    }
  }

  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  const tick = useEffectEvent(() => void poll(() => isOpen.current))
  const isVisible = useVisible()
  useEffect(() => {
    if (!isReady || !isVisible) return
    const timer = setInterval(() => tick(), THREAD_POLL_MS)
    return () => clearInterval(timer)
  }, [isReady, isVisible])
  useOnReturn(() => {
    if (isReady) void poll(() => isOpen.current)
  })
}

/** Marks messages as read while the user looks at this window. */
function useMarkingRead(id: string, unreadId: string | null, setState: SetThreadState) {
  const isVisible = useVisible()
  const isLooking = useFocused() && isVisible
  useEffect(() => {
    if (!isLooking || !unreadId) return
    const clearUnread = () =>
      setState(last => (last.unreadId === unreadId ? { ...last, unreadId: null } : last))
    void ask(() => window.plovin!.team.markRead(id, unreadId)).then(({ ok }) => ok && clearUnread())
  }, [isLooking, unreadId, id, setState])
}

/** Tells the others that the user is typing, but not at every key. */
function useTypingNotice(id: string) {
  const lastSentAt = useRef(0)
  return {
    send() {
      if (Date.now() - lastSentAt.current < TYPING_EVERY_MS) return
      lastSentAt.current = Date.now()
      window.plovin!.team.typing(id).catch(() => {})
    },
    /** After a message was sent, the next key counts at once. */
    reset() {
      lastSentAt.current = 0
    },
  }
}

/** Whether the window is the one that the user works in. */
const useFocused = () => useSyncExternalStore(onFocusChange, () => document.hasFocus())

function onFocusChange(listener: () => void) {
  window.addEventListener('focus', listener)
  window.addEventListener('blur', listener)
  return () => {
    window.removeEventListener('focus', listener)
    window.removeEventListener('blur', listener)
  }
}
