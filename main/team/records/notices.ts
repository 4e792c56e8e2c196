// What the user is told, and what a press on it opens.

import type { StageKind, StageStatus } from '../../session/records'

/** What a press on a notice about a stage opens. */
export interface StageNoticeTarget {
  projectId: string
  projectName?: string
  repository?: string
  stageNumber: number
  stageKind?: StageKind
  /** Where the project is. */
  workspaceId?: string
}

/** What the user wants to be told, on this computer. */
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

/** What a press on an entry of the inbox opens. */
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
  /** Where that is. Null: in every workspace, or nobody can tell any more. */
  workspaceId: string | null
  /** How the stage stands while it waits for the user. Once it stands otherwise, nothing is on them any more. */
  waitsWhile?: StageStatus[]
}
