// Notices: what the user wants to be told, and the inbox that keeps them.

import type { HarnessFallback, StageNoticeTarget } from '../../team/records'

export const NotificationsChannels = {
  openStage: 'notifications:open-stage',
  teamMessage: 'notifications:team-message',
  openConversation: 'notifications:open-conversation',
  harnessFallback: 'notifications:harness-fallback',
  getPrefs: 'notifications:get-prefs',
  setPrefs: 'notifications:set-prefs',
  getInbox: 'notifications:get-inbox',
  markRead: 'notifications:mark-read',
  markAllRead: 'notifications:mark-all-read',
  inboxChanged: 'notifications:inbox-changed',
} as const

type NotificationPrefs = unknown
type InboxItem = unknown

export interface NotificationsRequests {
  'notifications:get-prefs': () => NotificationPrefs
  'notifications:set-prefs': (patch: unknown) => NotificationPrefs
  'notifications:get-inbox': () => InboxItem[]
  'notifications:mark-read': (id: string) => InboxItem[]
  'notifications:mark-all-read': () => InboxItem[]
}

export interface NotificationsPushes {
  'notifications:open-stage': (stage: StageNoticeTarget) => void
  'notifications:team-message': (alert: { conversationIds: string[] }) => void
  'notifications:open-conversation': (target: { conversationId: string }) => void
  'notifications:harness-fallback': (notice: HarnessFallback) => void
  'notifications:inbox-changed': (items: InboxItem[]) => void
}
