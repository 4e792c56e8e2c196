// The notices that the user can come back to, the newest first. They are those of whoever is signed in, and go with them.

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

/** An entry that can't be understood is left out; the others stay. */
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

/** Null when the user doesn't want to hear of such things, or it was meant for somebody who has signed out since. */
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

/** Who reads a conversation knows what the notices of it have told. */
export function markConversationRead(conversationId: string): void {
  const isOfIt = ({ open, read }: InboxItem) =>
    !read && open.type === 'conversation' && open.conversationId === conversationId
  const items = listInbox()
  if (items.some(isOfIt)) save(items.map(item => (isOfIt(item) ? { ...item, read: true } : item)))
}

/** Whoever has seen to it, what is over no longer waits for the user. */
export function settleWaits(isOver: (item: InboxItem) => boolean): void {
  const items = listInbox()
  const isSettled = (item: InboxItem) => item.kind === 'waiting_on_you' && isOver(item)
  if (items.some(isSettled)) save(items.map(item => (isSettled(item) ? settled(item) : item)))
}

const settled = (item: InboxItem): InboxItem => ({
  ...item,
  kind: item.open.type === 'stage' ? 'pipeline' : 'agent',
  meta: `${item.meta} · No longer waiting`,
  read: true,
  tone: 'muted',
  actionLabel: 'Open',
  actionIcon: 'arrow-right',
})

const LATE_MS = 10_000

/** What was asked for before somebody came to wait may arrive behind the notice of it, and says nothing of it. */
export const isJustTold = ({ createdAt }: InboxItem): boolean => Date.now() - Date.parse(createdAt) < LATE_MS

/** `cards`: all projects of the workspace. */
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
    if (!status) return workspaceId !== null && workspaceId === workspace
    return waitsWhile !== undefined && !waitsWhile.includes(status)
  })
}

export function markInboxAllRead(): InboxItem[] {
  const items = listInbox()
  return items.every(({ read }) => read) ? items : save(items.map(item => ({ ...item, read: true })))
}

export const clearInbox = (): InboxItem[] => (listInbox().length ? save([]) : [])
