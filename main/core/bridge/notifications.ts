// Notices: what the user wants to be told, and the inbox that keeps them.

import type {
  HarnessFallback,
  InboxItem,
  NotificationPref,
  NotificationPrefs,
  StageNoticeTarget,
} from '../../team/records'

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

export const DEFAULT_NOTIFICATION_PREFS: Readonly<NotificationPrefs> = {
  desktop: true,
  sound: true,
  teamMessages: true,
  mentions: true,
  stageCompleted: true,
  stageFailed: true,
  waitingOnYou: true,
  deployments: true,
  teammateReplies: true,
  waitingOnHuman: true,
  handoffs: true,
  tokenExpiry: true,
  harnessFallback: true,
}

export const NOTIFICATION_PREF_KEYS = Object.keys(DEFAULT_NOTIFICATION_PREFS) as NotificationPref[]

/** As the user is told of it, wherever that is. */
export function harnessFallbackCopy(notice: HarnessFallback): { title: string; body: string } {
  const { product, resetsAt } = notice
  return {
    title: `${product} limit reached`,
    body: [
      `${product} hit its usage limit. This stage continues on ${successor(notice)}`,
      resetsAt && `We won’t try ${product} again until ${resetsAt}.`,
    ]
      .filter(Boolean)
      .join(' '),
  }
}

function successor({ product, via, model, provider }: HarnessFallback): string {
  if (via === 'same_agent') return `${product} with ${model ?? 'a Plovin model'} and your Plovin credits.`
  return provider === 'ollama' ? 'OpenCode with your Ollama models.' : 'OpenCode with your Plovin credits.'
}

export interface NotificationsRequests {
  'notifications:get-prefs': () => NotificationPrefs
  'notifications:set-prefs': (patch: Partial<NotificationPrefs>) => NotificationPrefs
  'notifications:get-inbox': () => InboxItem[]
  'notifications:mark-read': (id: string) => InboxItem[]
  'notifications:mark-all-read': () => InboxItem[]
}

export interface NotificationsPushes {
  'notifications:open-stage': (stage: StageNoticeTarget) => void
  'notifications:team-message': (alert: { conversationIds: string[] }) => void
  'notifications:open-conversation': (target: { conversationId: string; workspaceId?: string }) => void
  'notifications:harness-fallback': (notice: HarnessFallback) => void
  'notifications:inbox-changed': (items: InboxItem[]) => void
}
