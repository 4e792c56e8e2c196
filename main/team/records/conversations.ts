// What the people of a workspace write to each other.

import type { Halt } from '../../../common/whose-turn'
import type { StageStatus } from '../../session/records'

export interface TeamConversation {
  id: string
  /** Between two members, or of everybody about one project. */
  kind: 'direct' | 'project'
  /** The name of the other member, or of the project. */
  title: string
  /** Id of the other member. Null: the conversation is about a project. */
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
  /** Always empty by now. Who is mentioned is found in the text, by the members' names. */
  mentions: string[]
  /** Always null. In a message of the kind "event", the text says what has happened. */
  event: null
  /** An id that the sender has chosen. By it the service recognises a message that is sent again. */
  clientId: string | null
  createdAt: string
  /** Stands for the message's place: with it, the messages before or after can be asked for. */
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
      /** Why its newest run has come to nothing. */
      halt?: Halt
      note: string | null
    }
  | { kind: 'file'; fileId: string; name: string; contentType: string; sizeBytes: number }

export interface MessagePage {
  /** The oldest first. */
  messages: TeamMessage[]
  hasMore: boolean
  /** With it, the page before this one can be asked for. Null: this is the first. */
  nextCursor: string | null
  /** The members who are writing at the moment. */
  typing: { displayName: string }[]
}

/** Asks for the newest messages, or for those before or after the cursor of a message. */
export interface MessageQuery {
  limit?: number
  before?: string | null
  after?: string | null
}

export type FileAttachment = Extract<MessageAttachment, { kind: 'file' }>

/** An attachment as it is sent. The service adds names and statuses by itself. */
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
  /** Stands for the file's path, which the screens never learn. */
  token: string
  name: string
  sizeBytes: number
  contentType: string
}
