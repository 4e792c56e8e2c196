// The people of a workspace with their conversations, and its AI teammates with their work, as the pipeline service
// keeps them.

import type { Role } from '../../services/accounts/tables'
import type { StageKind, StageStatus } from '../session/records'

// ── Notices ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** What a press on a notice about a stage opens. */
export interface StageNoticeTarget {
  projectId: string
  projectName?: string
  repository?: string
  stageNumber: number
  stageKind?: StageKind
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
}

// ── Who is there ─────────────────────────────────────────────────────────────────────────────────────────────────

export type PresenceStatus = 'active' | 'idle' | 'offline'

/** What the user has open. */
export interface PresenceReport {
  projectId: string | null
  stageNumber: number | null
  activity: string | null
}

export interface TeamOverview {
  workspace: { name: string }
  members: TeamMember[]
  projects: TeamProject[]
  summary: { members: number; activeNow: number; projectsInMotion: number; waitingOnHuman: number }
}

export interface TeamProject {
  id: string
  name: string
  repository: string
  /** With the members who work on each. */
  stages: { number: number; name: string; kind: StageKind; status: StageStatus; memberIds: string[] }[]
}

export interface TeamMember {
  id: string
  displayName: string
  email: string
  role: Role
  isOwner: boolean
  isYou: boolean
  presence: { status: PresenceStatus }
  lastActivityAt: string | null
  /** Null without a project. */
  work: MemberWork | null
}

export interface MemberWork {
  projectId: string
  projectName: string
  repository: string
  stageNumber: number | null
  stageName: string | null
  stageStatus: StageStatus | null
  activity: string | null
}

// ── Conversations ────────────────────────────────────────────────────────────────────────────────────────────────

export interface TeamConversation {
  id: string
  /** Between two members, or of everybody about one project. */
  kind: 'direct' | 'project'
  /** The other member's name, or the project's. */
  title: string
  /** The other member. */
  memberId: string | null
  project: { id: string; name: string; repository: string } | null
  unreadCount: number
  updatedAt: string
  lastMessage: {
    id: string
    kind: TeamMessage['kind']
    authorId: string
    authorName: string
    preview: string
    createdAt: string
  } | null
}

export interface TeamMessage {
  id: string
  conversationId: string
  kind: 'text' | 'event'
  authorId: string
  authorName: string
  text: string
  attachments: MessageAttachment[]
  mentions: string[]
  event: null
  /** What the sender called it, so that a message sent again is known. */
  clientId: string | null
  createdAt: string
  /** Leads to the pages before and after it. */
  cursor: string
}

export type MessageAttachment =
  | {
      kind: 'artifact'
      artifactId: string
      projectId: string
      projectName: string
      stageNumber: number
      stageName: string
      fileName: string
      version: number | null
      note: string | null
    }
  | {
      kind: 'stage'
      projectId: string
      projectName: string
      stageNumber: number
      stageName: string
      stageStatus: StageStatus
      note: string | null
    }
  | { kind: 'file'; fileId: string; name: string; contentType: string; sizeBytes: number }

export interface MessagePage {
  /** Oldest first. */
  messages: TeamMessage[]
  hasMore: boolean
  /** Leads to the older page. */
  nextCursor: string | null
  /** Who is writing now. */
  typing: { displayName: string }[]
}

/** The newest messages, or those before or after a message's cursor. */
export interface MessageQuery {
  limit?: number
  before?: string | null
  after?: string | null
}

export type FileAttachment = Extract<MessageAttachment, { kind: 'file' }>

/** An attachment as it is sent: the service knows the rest. */
export type NewAttachment =
  | { kind: 'artifact'; artifactId: string; version?: number | null; note?: string | null }
  | { kind: 'stage'; projectId: string; stageNumber: number; note?: string | null }
  | FileAttachment

export interface NewMessage {
  text: string
  attachments: NewAttachment[]
  clientId: string
}

export type ConversationTarget = { memberId: string } | { projectId: string }

/** A file that the user has chosen, and that only the main process can read. */
export interface PickedFile {
  token: string
  name: string
  sizeBytes: number
  contentType: string
}

// ── AI teammates ─────────────────────────────────────────────────────────────────────────────────────────────────

export interface Skill {
  name: string
  body: string
}

/** What a teammate is made from. */
export interface TeammatePreset {
  preset: string
  label: string
  description: string
  roleTitle: string
  name: string
  prompt: string
  skills: Skill[]
  owns: StagesOwned
  tools: string[]
}

export type StagesOwned = 'all' | number[]

export interface Teammate {
  id: string
  name: string
  roleTitle: string
  preset: string
  status: 'idle' | 'working' | 'waiting'
  paused: boolean
  owns: StagesOwned
  tools: string[]
  prompt: string
  skills: Skill[]
  pairedMemberName: string | null
  pairedMemberId: string | null
  createdAt: string
  /** What its card offers. */
  primaryAction: 'pause' | 'open_run' | 'assign' | 'nudge' | 'open_tool' | 'open_spec'
  assignment: TeammateAssignment | null
}

/** What a teammate is on, as its card shows it. */
export interface TeammateAssignment {
  id: string
  /** What it is on; while it waits, what for. */
  text: string
  projectId: string
  projectName: string
  stageNumber: number
  stageName: string
  runId: string | null
  pairedWith: string | null
}

export type AssignmentStatus = 'queued' | 'working' | 'waiting_on_human' | 'done'

export interface Assignment {
  id: string
  teammateId: string
  teammateName: string
  projectId: string
  projectName: string
  stageNumber: number
  stageName: string
  title: string
  status: AssignmentStatus
  waitingReason: string | null
  runId: string | null
  lastNudgedAt: string | null
  pairedMemberName: string | null
  /** Who gave the work: it runs on a computer of theirs. Null: nobody can tell any more. */
  memberId: string | null
  /** Of the last time that it was given. */
  assignedAt: string
  /** The stage's newest run at that time: if that one was stopped, the work was given again since. */
  afterRunId: string | null
  /** Another time whenever it waits for something new. Null while it doesn't wait. */
  waitingSince: string | null
}

export type TeammateInput = Pick<
  Teammate,
  'preset' | 'roleTitle' | 'name' | 'prompt' | 'skills' | 'owns' | 'tools' | 'pairedMemberId'
>

export interface AssignmentInput {
  teammateId: string
  projectId: string
  stageNumber: number
  title?: string
  status?: AssignmentStatus
  /** "auto": nobody has asked for it. Then it is refused when the stage has gone on behind `afterRunId`. */
  trigger?: 'user' | 'auto'
  afterRunId?: string | null
}

export type AssignmentPatch = Partial<Pick<Assignment, 'status' | 'runId' | 'waitingReason'>>

export interface AgenticTeamOverview {
  workspace: { name: string }
  teammates: Teammate[]
  assignments: Assignment[]
  board: Record<'working' | 'waitingOnHuman' | 'queued' | 'doneToday', Assignment[]>
  summary: { teammates: number; workingNow: number; waitingOnHuman: number; idle: number }
}

export interface TalkThread {
  messages: TalkThreadMessage[]
}
export interface TalkThreadMessage {
  id: string
  threadId: string
  author: 'user' | 'teammate'
  authorId: string
  text: string
  createdAt: string
}

/** What a teammate does while it answers. */
export type TalkActivity = { phase: 'thinking' | 'writing' } | { phase: 'tool'; summary: string }

export interface SpeechClip {
  /** "audio/mpeg" */
  mime: string
  /** In Base64. */
  audio: string
  model: string
}
