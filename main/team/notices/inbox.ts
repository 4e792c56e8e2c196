// Keeps the notices in the inbox, where the user can come back to them. The newest is the first. They are deleted when the user signs out.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { push } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { ID } from '../../core/ids'
import { heldSetting } from '../../core/settings-file'
import { activeUser, activeWorkspaceId, signedInUser } from '../../session'
import type { ProjectCard } from '../../session/records'
import type { InboxItem, NotificationPref } from '../records'
import { prefers } from './preferences'

/** Older entries are dropped. */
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
  waitsWhile: z
    .array(z.enum(['not_started', 'queued', 'running', 'needs_review', 'done', 'failed']))
    .optional()
    .catch(undefined),
})

/** Reads the inbox's file. Entries that can't be understood are left out. */
export function cleanInbox(content: unknown): InboxItem[] {
  const entries = Array.isArray(content) ? content : []
  return entries.flatMap(entry => Item.safeParse(entry).data ?? []).slice(0, MAX)
}

const file = heldSetting('notification-inbox.json', cleanInbox)

export const listInbox = (): InboxItem[] => file.get()

function save(items: InboxItem[]): InboxItem[] {
  const saved = file.set(items.slice(0, MAX))
  push(NotificationsChannels.inboxChanged, saved)
  return saved
}

type InboxDraft = Omit<InboxItem, 'id' | 'createdAt' | 'read' | 'workspaceId'> &
  Partial<Pick<InboxItem, 'id' | 'workspaceId' | 'read'>>

/** Adds an entry. Null: the user doesn't want such notices, or it was meant for somebody who has signed out since. */
export function recordInbox(pref: NotificationPref, draft: InboxDraft): InboxItem | null {
  if (!prefers(pref) || activeUser() !== signedInUser()) return null
  const item = {
    id: randomUUID(),
    workspaceId: activeWorkspaceId(),
    read: false,
    ...draft,
    createdAt: new Date().toISOString(),
  }
  save([item, ...listInbox().filter(({ id }) => id !== item.id)])
  return item
}

export function markInboxRead(id: string): InboxItem[] {
  const items = listInbox()
  if (!items.some(item => item.id === id && !item.read)) return items
  return save(items.map(item => (item.id === id ? { ...item, read: true } : item)))
}

/** Marks the notices of a conversation as read, since the user is reading it. */
export function markConversationRead(conversationId: string): void {
  const isUnreadNotice = ({ open, read }: InboxItem) =>
    !read && open.type === 'conversation' && open.conversationId === conversationId
  const items = listInbox()
  if (!items.some(isUnreadNotice)) return
  save(items.map(item => (isUnreadNotice(item) ? { ...item, read: true } : item)))
}

/** Takes entries off the list of what waits for the user, once `isOver` says that it doesn't. Somebody else may have seen to it. */
export function settleWaits(isOver: (item: InboxItem) => boolean): void {
  const items = listInbox()
  const isSettled = (item: InboxItem) => item.kind === 'waiting_on_you' && isOver(item)
  if (items.some(isSettled)) save(items.map(item => (isSettled(item) ? settledItem(item) : item)))
}

const settledItem = (item: InboxItem): InboxItem => ({
  ...item,
  kind: item.open.type === 'stage' ? 'pipeline' : 'agent',
  meta: `${item.meta} · No longer waiting`,
  read: true,
  tone: 'muted',
  actionLabel: 'Open',
  actionIcon: 'arrow-right',
})

/** So long, an answer of the service may be on its way. */
const LONGEST_ANSWER_MS = 10_000

/**
 * Whether an entry is only a few seconds old. An answer of the service that was asked for before the entry may arrive after it, and can't
 * prove that the wait is over.
 */
export const isJustTold = ({ createdAt }: InboxItem): boolean =>
  Date.now() - Date.parse(createdAt) < LONGEST_ANSWER_MS

/**
 * Takes stages off the list of what waits for the user when they don't any more. `cards` are all projects of the workspace, and
 * `workspace` is its id.
 */
export function settleStages(
  cards: readonly Pick<ProjectCard, 'id' | 'stageStatuses'>[],
  workspace: string | null,
): void {
  settleWaits(item => {
    const { open, waitsWhile, workspaceId } = item
    if (open.type !== 'stage') return false
    const card = cards.find(({ id }) => id === open.projectId)
    const status = card?.stageStatuses[open.stageNumber - 1]
    if (status === 'done') return true
    if (isJustTold(item)) return false
    // The project was deleted, if it isn't just in another workspace.
    if (!status) return workspaceId !== null && workspaceId === workspace
    return !waitsWhile?.includes(status)
  })
}

export function markInboxAllRead(): InboxItem[] {
  const items = listInbox()
  return items.every(({ read }) => read) ? items : save(items.map(item => ({ ...item, read: true })))
}

export const clearInbox = (): InboxItem[] => (listInbox().length ? save([]) : [])
