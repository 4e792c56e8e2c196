// Tells the user something once: in the inbox, on the desktop and by sound, each as far as they want it.

import { pushTo } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { config } from '../../core/config'
import { shell } from '../../core/shell'
import type { InboxItem, NotificationPref } from '../records'
import { showOnDesktop } from './desktop'
import { listInbox, recordInbox } from './inbox'
import { nativeOk, prefers } from './preferences'
import { clip } from './words'

export interface News {
  /** Where several switches speak of it, one that is on is enough. */
  pref: NotificationPref | readonly NotificationPref[]
  /** Names what has happened: letters, digits, "_" and "-", at most 80. The same is never told twice. */
  id?: string
  title: string
  body: string
  /** Where the desktop says more than the inbox. */
  desktopBody?: string
  /** `read`: the user has done it themselves. */
  inbox: Omit<InboxItem, 'id' | 'createdAt' | 'read' | 'title' | 'body' | 'workspaceId'> & { read?: boolean }
}

/** Also what has left the inbox since. */
const told = new Set<string>()

export const forgetTold = (): void => told.clear()

/** False: the user knows, or doesn't want to. */
export function tell({ pref, id, title, body, desktopBody = body, inbox }: News): boolean {
  const wanted = [pref].flat().find(prefers)
  if (!config().watchesTeam || !wanted) return false
  if (id && (told.has(id) || listInbox().some(item => item.id === id))) return false
  const { meta, open } = inbox
  const words = { title: clip(title), body: clip(body), meta: clip(meta) }
  const item = recordInbox(wanted, { ...inbox, ...words, ...(id && { id }) })
  if (!item) return false
  if (id) told.add(id)

  const window = shell()
    .windows.all()
    .find(each => each.isAlive())
  const hasSound = prefers('sound')
  // The window has a sound of its own for messages. For everything else the system's will do, where it shows a notice.
  const isMessage = open.type === 'conversation'
  const silent = !hasSound || (isMessage && window !== undefined)
  const isShown =
    nativeOk(wanted) && showOnDesktop({ title: words.title, body: clip(desktopBody, 500), silent }, item)
  if (window && hasSound && (isMessage || !isShown)) {
    pushTo(window, NotificationsChannels.teamMessage, {
      conversationIds: isMessage ? [open.conversationId] : [],
    })
  }
  return true
}
