/** The notices as the main process keeps them, followed live. */
import type { InboxItem } from '../../../main/team/records'
import { asResult, useApi } from './requests'

export function useInbox() {
  const inbox = window.plovin?.notifications
  const { data, updatedAt, set } = useApi('notifications.inbox', inbox && asResult(inbox.inbox), [], {
    keep: false,
    follow: inbox?.onInboxChange,
  })
  /** Reading a notice is answered with the whole list. */
  const show = (answer: Promise<InboxItem[]> | undefined) => void answer?.then(set, () => {})
  return {
    /** Null until the notices have been loaded. */
    items: data,
    /** When the main process last sent the list, in milliseconds since 1970. */
    updatedAt,
    markRead: (id: string) => show(inbox?.markRead(id)),
    markAllRead: () => show(inbox?.markAllRead()),
  }
}
