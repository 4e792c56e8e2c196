/**
 * The conversation that is open. It is made of the service's pages, which follow each other without a gap, and of what
 * the user has written since: only a page moves the place from which the next messages are asked for, or what others
 * wrote at the same moment would be passed over.
 */
import {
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
import { type ComposerItem, deliver, discard, type Me, outboxOf, send, settle } from './outbox'

const THREAD_POLL_MS = 4000
const TYPING_EVERY_MS = 4000
const PAGE = 50
const LONGEST_PAGE = 100

const threadKey = (conversationId: string) => `team.thread.${conversationId}`

interface Pages {
  messages: TeamMessage[]
  hasOlder: boolean
  olderCursor: string | null
}

interface Shown extends Pages {
  loading: boolean
  error: string | null
  /** The messages are of this visit, not of an earlier one. */
  fresh: boolean
  loadingOlder: boolean
  typing: MessagePage['typing']
  /** The newest message that nobody has looked at yet. */
  unseen: string | null
}

const NOTHING: Shown = {
  messages: [],
  hasOlder: false,
  olderCursor: null,
  loading: false,
  error: null,
  fresh: false,
  loadingOlder: false,
  typing: [],
  unseen: null,
}

function overlap(list: readonly TeamMessage[], page: readonly TeamMessage[]) {
  const ids = new Set(list.map(({ id }) => id))
  return page.some(({ id }) => ids.has(id))
}

function begin(conversationId: string): Shown {
  const known = readApiCache<Pages>(threadKey(conversationId))
  return { ...NOTHING, ...known, loading: !known }
}

export interface Thread extends Pick<Shown, 'loading' | 'error' | 'hasOlder' | 'loadingOlder' | 'typing'> {
  messages: ThreadMessage[]
  loadOlder: () => Promise<void>
  send: (text: string, items: readonly ComposerItem[]) => Promise<boolean>
  retry: (clientId: string) => Promise<boolean>
  discard: (clientId: string) => void
  reload: () => void
  notifyTyping: () => void
}

/** The component that uses this is made anew for each conversation. */
export function useThread(id: string, me: Me | null): Thread {
  const [shown, setShown] = useState(() => begin(id))
  const [round, setRound] = useState(0)
  const unsent = useKeptList(outboxOf(id))
  const { messages: pages, loading, error, unseen } = shown
  const messages = useMemo(() => mergeMessages<ThreadMessage>(unsent, pages), [unsent, pages])
  // Not before they are drawn, or a message would be gone for a moment.
  useEffect(() => settle(id, pages), [id, pages])
  const change = (more: Partial<Shown>) => setShown(last => ({ ...last, ...more }))

  const load = useEffectEvent(async (isCurrent: () => boolean) => {
    const key = threadKey(id)
    const scope = apiCacheScope()
    const refreshed = trackCachedRefresh(key)
    const failure = 'Couldn’t load the conversation.'
    const answer = await ask(() => window.plovin!.team.messages(id, { limit: PAGE }), failure)
    refreshed()
    if (!isCurrent()) return
    if (!answer.ok) {
      // What was there is still worth reading, unless the user may not any more.
      const gone = answer.error.code === 'not_found'
      if (gone) dropApiCache(key, scope)
      return setShown(last =>
        last.messages.length && !gone
          ? { ...last, loading: false }
          : { ...NOTHING, error: answer.error.message },
      )
    }
    const { messages: newest, hasMore, nextCursor, typing } = answer.data
    const page: Pages = { messages: newest, hasOlder: hasMore, olderCursor: nextCursor }
    writeApiCache(key, page, scope)
    setShown(last => ({
      ...last,
      // Who reads further up stays there, as long as nothing is missing between the list and the page.
      ...(last.fresh && overlap(last.messages, newest)
        ? { messages: mergeMessages(last.messages, newest) }
        : page),
      loading: false,
      error: null,
      fresh: true,
      typing,
      unseen: newest.at(-1)?.id ?? null,
    }))
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round loads anew
  useEffect(() => {
    let current = true
    void load(() => current)
    return () => {
      current = false
    }
  }, [round])
  const reload = useCallback(() => {
    setShown(last => ({ ...last, loading: !last.messages.length, error: null }))
    setRound(last => last + 1)
  }, [])
  useOnReconnect(reload)

  /** All that is new, however much came while nobody asked. */
  async function poll(isCurrent: () => boolean) {
    let after = pages.at(-1)?.cursor
    for (;;) {
      const query = after ? { after, limit: LONGEST_PAGE } : { limit: PAGE }
      const answer = await ask(() => window.plovin!.team.messages(id, query))
      if (!isCurrent()) return
      // Nobody can tell who still types.
      if (!answer.ok) return change({ typing: [] })
      const { messages: newer, hasMore, nextCursor, typing } = answer.data
      if (!newer.length) return change({ typing })
      const first = after ? {} : { hasOlder: hasMore, olderCursor: nextCursor }
      const others = newer.findLast(({ authorId }) => authorId !== me?.id)
      setShown(last => ({
        ...last,
        ...first,
        messages: mergeMessages(last.messages, newer),
        typing,
        unseen: others?.id ?? last.unseen,
      }))
      if (!after || newer.length < LONGEST_PAGE) return
      after = newer.at(-1)!.cursor
    }
  }
  const visible = useVisible()
  const live = !loading && !error
  const open = useRef(false)
  useEffect(() => {
    open.current = true
    return () => {
      open.current = false
    }
  }, [])
  const tick = useEffectEvent(() => void poll(() => open.current))
  useEffect(() => {
    if (!live || !visible) return
    const timer = setInterval(() => tick(), THREAD_POLL_MS)
    return () => clearInterval(timer)
  }, [live, visible])
  useOnReturn(() => {
    if (live) void poll(() => open.current)
  })

  const looking = useFocused() && visible
  useEffect(() => {
    if (!looking || !unseen) return
    const seen = () => setShown(last => (last.unseen === unseen ? { ...last, unseen: null } : last))
    void ask(() => window.plovin!.team.markRead(id, unseen)).then(({ ok }) => ok && seen())
  }, [looking, unseen, id])

  async function loadOlder() {
    const { olderCursor: before, loadingOlder } = shown
    if (!before || loadingOlder) return
    change({ loadingOlder: true })
    const answer = await ask(() => window.plovin!.team.messages(id, { before, limit: PAGE }))
    setShown(last => {
      // A reload has begun anew meanwhile, and this page no longer joins on.
      if (!answer.ok || last.olderCursor !== before) return { ...last, loadingOlder: false }
      const { messages: older, hasMore, nextCursor } = answer.data
      const messages = mergeMessages(last.messages, older)
      return { ...last, messages, hasOlder: hasMore, olderCursor: nextCursor, loadingOlder: false }
    })
  }

  const typedAt = useRef(0)
  return {
    messages,
    loading,
    error,
    hasOlder: shown.hasOlder,
    loadingOlder: shown.loadingOlder,
    typing: shown.typing,
    loadOlder,
    reload,
    async send(text, items) {
      typedAt.current = 0
      return me !== null && send(id, me, text, items)
    },
    retry: clientId => deliver(id, clientId),
    discard: clientId => discard(id, clientId),
    notifyTyping() {
      if (Date.now() - typedAt.current < TYPING_EVERY_MS) return
      typedAt.current = Date.now()
      window.plovin!.team.typing(id).catch(() => {})
    },
  }
}

/** Whether the window is the one that the user works in. */
const useFocused = () => useSyncExternalStore(onFocus, () => document.hasFocus())

function onFocus(changed: () => void) {
  window.addEventListener('focus', changed)
  window.addEventListener('blur', changed)
  return () => {
    window.removeEventListener('focus', changed)
    window.removeEventListener('blur', changed)
  }
}
