// What the people of a workspace write to each other.

import type { StageStatus } from '../../session/records'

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
