/** Sorts the messages of a conversation, and groups them for the screen. */
import type { NewAttachment, TeamMessage } from '../../../../main/team/records'
import { dayLabel } from '../../../ui/format'

/** A message with `local` was written here, and the service hasn't confirmed it yet. */
export interface ThreadMessage extends TeamMessage {
  local?: {
    status: 'sending' | 'failed'
    error?: string
    /** It failed for lack of a connection, and will be sent again by itself. */
    waits?: boolean
    attachments: NewAttachment[]
  }
}

export type ThreadItem =
  | { type: 'day'; key: string; label: string }
  | { type: 'event'; key: string; message: ThreadMessage }
  | { type: 'message'; key: string; message: ThreadMessage; mine: boolean; showMeta: boolean }

/** Messages of one author with less time between them stand together, under one name. */
const GROUP_MS = 5 * 60_000

const timeOf = ({ createdAt }: TeamMessage) => Date.parse(createdAt) || 0

/** Identifies a message before it has an id. Client ids are only unique for one author: others could repeat them. */
const clientKeyOf = ({ authorId, clientId }: TeamMessage) => clientId && `${authorId} ${clientId}`

/** Adds messages to a list, or replaces them in there. Those that aren't confirmed yet stand at the end. */
export function mergeMessages<M extends ThreadMessage>(list: readonly M[], incoming: readonly M[]): M[] {
  const ids = new Set(incoming.map(({ id }) => id))
  const clientKeys = new Set(incoming.map(clientKeyOf))
  const isReplaced = (message: M) =>
    ids.has(message.id) || (message.local && clientKeys.has(clientKeyOf(message)))
  const all = [...list.filter(message => !isReplaced(message)), ...incoming]
  return [
    ...all.filter(each => !each.local).sort((a, b) => timeOf(a) - timeOf(b) || a.id.localeCompare(b.id)),
    ...all.filter(each => each.local),
  ]
}

/** The messages with a line before each new day. */
export function threadItems(
  messages: readonly ThreadMessage[],
  meId: string | null,
  now = Date.now(),
): ThreadItem[] {
  const items: ThreadItem[] = []
  let day: string | null = null
  /** Null at the beginning of a day, and after an event: there a message shows its author again. */
  let previous: ThreadMessage | null = null
  for (const message of messages) {
    const label = dayLabel(message.createdAt, now)
    if (label !== day) {
      items.push({ type: 'day', key: `day:${message.createdAt}`, label })
      previous = null
    }
    day = label

    if (message.kind === 'event') {
      items.push({ type: 'event', key: message.id, message })
      previous = null
      continue
    }

    const mine = meId !== null && message.authorId === meId
    const showMeta = previous?.authorId !== message.authorId || timeOf(message) - timeOf(previous) > GROUP_MS
    // The user's own messages keep their key when they are confirmed, so that React doesn't draw them anew.
    const key = (mine && message.clientId) || message.id
    items.push({ type: 'message', key, message, mine, showMeta })
    previous = message
  }
  return items
}
