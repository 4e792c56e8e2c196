// Notices: what the user wants to be told, and the inbox that keeps them.

import type { HarnessFallback } from '../../../common/agent-lines'
import type { InboxItem, NotificationPref, NotificationPrefs, StageNoticeTarget } from '../../team/records'
import { ask, channels, news } from './operations'

export const NotificationsChannels = channels('notifications:', {
  /** The user has clicked on a notice of the system about a stage. */
  openStage: news<(stage: StageNoticeTarget) => void>(),
  /** Has the window play its sound, for a message or for other news that the system has shown no notice of. */
  teamMessage: news<(alert: { conversationIds: string[] }) => void>(),
  /** The user has clicked on a notice of the system about a message. */
  openConversation: news<(target: { conversationId: string; workspaceId?: string }) => void>(),
  /** An agent has reached its usage limit, and another one, or another model, goes on with a stage. */
  harnessFallback: news<(notice: HarnessFallback) => void>(),
  getPrefs: ask<() => NotificationPrefs>(),
  setPrefs: ask<(patch: Partial<NotificationPrefs>) => NotificationPrefs>(),
  getInbox: ask<() => InboxItem[]>(),
  markRead: ask<(id: string) => InboxItem[]>(),
  markAllRead: ask<() => InboxItem[]>(),
  inboxChanged: news<(items: InboxItem[]) => void>(),
})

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

/** How the user is told, in a notice of the system as on the screens, that another agent goes on with a stage. */
export function harnessFallbackCopy(notice: HarnessFallback): { title: string; body: string } {
  const { product, resetsAt } = notice
  const whatHappens = `${product} hit its usage limit. This stage continues on ${successor(notice)}`
  const untilWhen = resetsAt ? ` We won’t try ${product} again until ${resetsAt}.` : ''
  return { title: `${product} limit reached`, body: whatHappens + untilWhen }
}

function successor({ product, via, model, provider }: HarnessFallback): string {
  if (via === 'same_agent') return `${product} with ${model ?? 'a Plovin model'} and your Plovin credits.`
  return provider === 'ollama' ? 'OpenCode with your Ollama models.' : 'OpenCode with your Plovin credits.'
}
