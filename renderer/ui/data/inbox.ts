/** The notices as the main process keeps them, followed live. */
import type { InboxItem } from '../../../main/team/records'
import { plain, useApi } from './requests'

export function useInbox() {
  const inbox = window.plovin?.notifications
  const { data, updatedAt, set } = useApi('notifications.inbox', inbox && plain(inbox.inbox), [], {
    keep: false,
    follow: inbox?.onInboxChange,
  })
  const show = (answer: Promise<InboxItem[]> | undefined) => void answer?.then(set, () => {})
  return {
    /** Null until they have come. */
    items: data,
    /** When the list last came by itself. */
    updatedAt,
    markRead: (id: string) => show(inbox?.markRead(id)),
    markAllRead: () => show(inbox?.markAllRead()),
  }
}
