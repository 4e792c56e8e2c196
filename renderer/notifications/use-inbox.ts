/** The notices as the main process keeps them, followed live. */
import { useEffect, useState } from 'react'
import type { InboxItem } from '../../main/team/records'

export function useInbox() {
  const inbox = window.plovin?.notifications
  const [state, setState] = useState<{ items: InboxItem[]; updatedAt: number } | null>(null)

  useEffect(() => {
    if (!inbox) return
    let heard = false
    const take = (items: InboxItem[]) => {
      heard = true
      setState({ items, updatedAt: Date.now() })
    }
    const stop = inbox.onInboxChange(take)
    // A change that was heard meanwhile is newer.
    inbox.inbox().then(
      items => heard || take(items),
      () => {},
    )
    return () => {
      heard = true
      stop()
    }
  }, [inbox])

  /** When the list last came by itself doesn't change with it. */
  const follow = (answer: Promise<InboxItem[]> | undefined) =>
    answer?.then(
      items => setState(before => before && { ...before, items }),
      () => {},
    )

  return {
    /** Null until they have come. */
    items: state?.items ?? null,
    updatedAt: state?.updatedAt ?? null,
    markRead: (id: string) => void follow(inbox?.markRead(id)),
    markAllRead: () => void follow(inbox?.markAllRead()),
  }
}
