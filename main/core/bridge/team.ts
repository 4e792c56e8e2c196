// Teammates: who is there, and the conversations with them.

import type { Result } from '../result'

export const TeamChannels = {
  overview: 'team:overview',
  member: 'team:member',
  presence: 'team:presence',
  conversations: 'team:conversations',
  open: 'team:open',
  conversation: 'team:conversation',
  messages: 'team:messages',
  send: 'team:send',
  read: 'team:read',
  typing: 'team:typing',
  pickFiles: 'team:pick-files',
  upload: 'team:upload',
  saveFile: 'team:save-file',
  filePreview: 'team:file-preview',
  viewing: 'team:viewing',
} as const

type TeamOverview = unknown
type TeamConversation = unknown
type MessagePage = unknown
type TeamMessage = unknown
type PickedFile = unknown
type FileAttachment = unknown

export interface TeamRequests {
  'team:overview': () => Result<TeamOverview>
  'team:member': (memberId: string) => Result<unknown>
  'team:presence': (report: unknown) => void
  'team:conversations': () => Result<TeamConversation[]>
  'team:open': (target: unknown) => Result<TeamConversation>
  'team:conversation': (conversationId: string) => Result<TeamConversation>
  'team:messages': (conversationId: string, query?: unknown) => Result<MessagePage>
  'team:send': (conversationId: string, input: unknown) => Result<TeamMessage>
  'team:read': (conversationId: string, messageId?: string | null) => Result<unknown>
  'team:typing': (conversationId: string) => void
  'team:pick-files': () => PickedFile[]
  'team:upload': (token: string) => Result<FileAttachment>
  'team:save-file': (conversationId: string, file: unknown) => Result<string | null>
  'team:file-preview': (conversationId: string, file: unknown) => Result<string>
  'team:viewing': (conversationId: string | null) => void
}
