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

/** A stage goes on with another tool, because the one that it ran on has reached its usage limit. */
export interface HarnessFallback {
  from: string
  /** The name of the tool that reached its limit. */
  product: string
  /** "same_agent": the tool itself goes on, with a model that the credits pay for. Without it, OpenCode takes over. */
  via?: 'opencode' | 'same_agent'
  model?: string
  /** "ollama": OpenCode runs the user's own local models. */
  provider?: string
  /** When the tool is tried again, as it is shown. */
  resetsAt?: string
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
  /** Of the window: "/integrations" */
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
