// The notices that the user can come back to, the newest first. They are those of whoever is signed in, and go with them.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { push } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { activeUser, activeWorkspaceId, signedInUser } from '../../session'
import type { ProjectCard } from '../../session/records'
import { ID } from '../ids'
import type { InboxItem, NotificationPref } from '../records'
import { kept } from './kept'
import { prefers } from './preferences'

const MAX = 200

const textOrNull = z.string().nullable().catch(null)
const Target = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('stage'),
    projectId: z.string(),
    projectName: textOrNull,
    repository: textOrNull,
    stageNumber: z.number(),
    stageKind: textOrNull,
  }),
  z.object({ type: z.literal('conversation'), conversationId: z.string() }),
  z.object({ type: z.literal('route'), href: z.string().startsWith('/') }),
])
const Item = z.object({
  id: z.string().regex(ID),
  kind: z.enum(['team', 'waiting_on_you', 'agent', 'tool', 'pipeline']),
  title: z.string(),
  body: z.string(),
  meta: z.string(),
  createdAt: z.string().refine(time => !Number.isNaN(Date.parse(time))),
  read: z.boolean().catch(false),
  tone: z.enum(['accent', 'warning', 'danger', 'success', 'muted']),
  icon: z.string(),
  actionLabel: z.string(),
  actionIcon: z.string(),
  open: Target,
  workspaceId: textOrNull,
})

/** An entry that can't be understood is left out; the others stay. */
export function cleanInbox(content: unknown): InboxItem[] {
  const entries = Array.isArray(content) ? content : []
  return entries.flatMap(entry => Item.safeParse(entry).data ?? []).slice(0, MAX)
}

const file = kept('notification-inbox.json', cleanInbox)

export const listInbox = (): InboxItem[] => file.get()

function save(items: InboxItem[]): InboxItem[] {
  const saved = file.set(items.slice(0, MAX))
  push(NotificationsChannels.inboxChanged, saved)
  return saved
}

type InboxDraft = Omit<InboxItem, 'id' | 'createdAt' | 'read' | 'workspaceId'> &
  Partial<Pick<InboxItem, 'id' | 'workspaceId'>>

/** Null when the user doesn't want to hear of such things, or it was meant for somebody who has signed out since. */
export function recordInbox(pref: NotificationPref, draft: InboxDraft): InboxItem | null {
  if (!prefers(pref) || activeUser() !== signedInUser()) return null
  const item = {
    id: randomUUID(),
    workspaceId: activeWorkspaceId(),
    ...draft,
    createdAt: new Date().toISOString(),
    read: false,
  }
  save([item, ...listInbox().filter(({ id }) => id !== item.id)])
  return item
}

export function markInboxRead(id: string): InboxItem[] {
  const items = listInbox()
  if (!items.some(item => item.id === id && !item.read)) return items
  return save(items.map(item => (item.id === id ? { ...item, read: true } : item)))
}

/** Who reads a conversation knows what the notices of it have told. */
export function markConversationRead(conversationId: string): void {
  const isOfIt = ({ open, read }: InboxItem) =>
    !read && open.type === 'conversation' && open.conversationId === conversationId
  const items = listInbox()
  if (items.some(isOfIt)) save(items.map(item => (isOfIt(item) ? { ...item, read: true } : item)))
}

/** Whoever has done it, what a stage that is done had waited for is no longer on the user. */
export function settleWaits(cards: readonly Pick<ProjectCard, 'id' | 'stageStatuses'>[]): void {
  const isOver = ({ kind, open }: InboxItem) =>
    kind === 'waiting_on_you' &&
    open.type === 'stage' &&
    cards.find(({ id }) => id === open.projectId)?.stageStatuses[open.stageNumber - 1] === 'done'
  const items = listInbox()
  if (items.some(isOver))
    save(items.map(item => (isOver(item) ? { ...item, kind: 'pipeline', read: true } : item)))
}

export function markInboxAllRead(): InboxItem[] {
  const items = listInbox()
  return items.every(({ read }) => read) ? items : save(items.map(item => ({ ...item, read: true })))
}

export const clearInbox = (): InboxItem[] => (listInbox().length ? save([]) : [])
