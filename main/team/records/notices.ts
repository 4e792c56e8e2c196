// The notices for the user, and what a click on one opens.

import type { StageKind, StageStatus } from '../../session/records'

/** The stage that a click on a notice opens. */
export interface StageNoticeTarget {
  projectId: string
  projectName?: string
  repository?: string
  stageNumber: number
  stageKind?: StageKind
  /** The project's workspace. */
  workspaceId?: string
}

/** The switches by which the user chooses on this computer what to be told of. */
export type NotificationPref =
  | 'desktop'
  | 'sound'
  | 'teamMessages'
  | 'mentions'
  | 'stageCompleted'
  | 'stageFailed'
  | 'waitingOnYou'
  | 'deployments'
  | 'teammateReplies'
  | 'waitingOnHuman'
  | 'handoffs'
  | 'tokenExpiry'
  | 'harnessFallback'

export type NotificationPrefs = Record<NotificationPref, boolean>

/** What a click on an entry of the inbox opens. */
export type InboxTarget =
  | {
      type: 'stage'
      projectId: string
      projectName: string | null
      repository: string | null
      stageNumber: number
      stageKind: string | null
    }
  | { type: 'conversation'; conversationId: string }
  /** A place in the window: "/integrations" */
  | { type: 'route'; href: string }

export interface InboxItem {
  id: string
  kind: 'team' | 'waiting_on_you' | 'agent' | 'tool' | 'pipeline'
  title: string
  body: string
  /** Where it comes from, in a few words: "Team · Messages" */
  meta: string
  createdAt: string
  read: boolean
  tone: 'accent' | 'warning' | 'danger' | 'success' | 'muted'
  /** Names of the window's icons: "circle-check" */
  icon: string
  actionLabel: string
  actionIcon: string
  open: InboxTarget
  /** The workspace in which that is. Null: it is in every workspace. */
  workspaceId: string | null
  /** The statuses that the stage can have while it waits for the user. Once it has another one, the wait is over. */
  waitsWhile?: StageStatus[]
}
