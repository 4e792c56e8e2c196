/** The order of a conversation, and what is drawn of it. */
import type { NewAttachment, TeamMessage } from '../../../../main/team/records'
import { dayLabel } from '../../../ui/format'

/** With `local`: written here, and not confirmed by the service yet. */
export interface ThreadMessage extends TeamMessage {
  local?: {
    status: 'sending' | 'failed'
    error?: string
    /** Goes on its way by itself. */
    waits?: boolean
    attachments: NewAttachment[]
  }
}

export type ThreadItem =
  | { type: 'day'; key: string; label: string }
  | { type: 'event'; key: string; message: ThreadMessage }
  | { type: 'message'; key: string; message: ThreadMessage; mine: boolean; showMeta: boolean }

/** Messages of one author that are no further apart stand together. */
const GROUP_MS = 5 * 60_000

const time = ({ createdAt }: TeamMessage) => Date.parse(createdAt) || 0

/** Others could repeat a client id, so it says something only along with its author. */
const sentAs = ({ authorId, clientId }: TeamMessage) => clientId && `${authorId} ${clientId}`

/** The incoming ones take the place of the same in the list. What isn't confirmed stands last. */
export function mergeMessages<M extends ThreadMessage>(list: readonly M[], incoming: readonly M[]): M[] {
  const ids = new Set(incoming.map(({ id }) => id))
  const confirmed = new Set(incoming.map(sentAs))
  const left = list.filter(each => !ids.has(each.id) && !(each.local && confirmed.has(sentAs(each))))
  const all = [...left, ...incoming]
  return [
    ...all.filter(each => !each.local).sort((a, b) => time(a) - time(b) || a.id.localeCompare(b.id)),
    ...all.filter(each => each.local),
  ]
}

export function threadItems(
  messages: readonly ThreadMessage[],
  meId: string | null,
  now = Date.now(),
): ThreadItem[] {
  const items: ThreadItem[] = []
  let day: string | null = null
  let before: ThreadMessage | null = null
  for (const message of messages) {
    const label = dayLabel(message.createdAt, now)
    if (label !== day) {
      items.push({ type: 'day', key: `day:${message.createdAt}`, label })
      before = null
    }
    day = label
    if (message.kind === 'event') {
      items.push({ type: 'event', key: message.id, message })
      before = null
      continue
    }
    const mine = meId !== null && message.authorId === meId
    const showMeta = before?.authorId !== message.authorId || time(message) - time(before) > GROUP_MS
    // Once it is confirmed, a message of one's own stays the same on the screen.
    const key = (mine && message.clientId) || message.id
    items.push({ type: 'message', key, message, mine, showMeta })
    before = message
  }
  return items
}
