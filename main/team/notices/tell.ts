// Tells the user something: in the inbox, on the desktop and by a sound, as far as they want that. Nothing is told twice.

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
  /** The switch that must be on. Of several, one is enough. */
  pref: NotificationPref | readonly NotificationPref[]
  /** Stands for what has happened: the same id is never told twice. At most 80 letters, digits, "_" and "-". */
  id?: string
  title: string
  body: string
  /** The text on the desktop, if it differs from that in the inbox. */
  desktopBody?: string
  /** `read`: the entry counts as read, since the user has done it themselves. */
  inbox: Omit<InboxItem, 'id' | 'createdAt' | 'read' | 'title' | 'body' | 'workspaceId'> & { read?: boolean }
}

/** Ids of all that was told, also when it isn't in the inbox any more. */
const toldIds = new Set<string>()

export const forgetTold = (): void => toldIds.clear()

/** Answers whether it was told. Otherwise the user knows it already, or doesn't want to hear of such things. */
export function tell({ pref, id, title, body, desktopBody = body, inbox }: News): boolean {
  const wantedPref = [pref].flat().find(prefers)
  if (!config().watchesTeam || !wantedPref) return false
  if (id && (toldIds.has(id) || listInbox().some(item => item.id === id))) return false

  const { meta, open } = inbox
  const words = { title: clip(title), body: clip(body), meta: clip(meta) }
  const item = recordInbox(wantedPref, { ...inbox, ...words, ...(id && { id }) })
  if (!item) return false
  if (id) toldIds.add(id)

  const window = shell()
    .windows.all()
    .find(each => each.isAlive())
  const hasSound = prefers('sound')
  // For messages the window plays its own sound. Everything else has the sound of the system's notice, and the window's if there is no
  // notice.
  const isMessage = open.type === 'conversation'
  const silent = !hasSound || (isMessage && window !== undefined)
  const isShown =
    nativeOk(wantedPref) && showOnDesktop({ title: words.title, body: clip(desktopBody, 500), silent }, item)
  if (window && hasSound && (isMessage || !isShown)) {
    // Whatever the news is: the window plays its sound when it hears of a message, and looks at nothing else in it.
    pushTo(window, NotificationsChannels.teamMessage, {
      conversationIds: isMessage ? [open.conversationId] : [],
    })
  }
  return true
}
