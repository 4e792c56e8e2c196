// Teammates: who is there, and the conversations with them.

import type {
  ConversationTarget,
  FileAttachment,
  MessagePage,
  MessageQuery,
  NewMessage,
  PickedFile,
  PresenceReport,
  TeamConversation,
  TeamMember,
  TeamMessage,
  TeamOverview,
} from '../../team/records'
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

const IMAGE_NAME = /\.(avif|bmp|gif|heic|heif|jpe?g|png|svg|webp)$/i

/** Whether a file is shown as a picture. */
export const isImageFile = ({ name, contentType }: Pick<FileAttachment, 'name' | 'contentType'>): boolean =>
  /^image\//i.test(contentType) || IMAGE_NAME.test(name)

export interface TeamRequests {
  'team:overview': () => Result<TeamOverview>
  'team:member': (memberId: string) => Result<TeamMember>
  'team:presence': (report: PresenceReport | null) => void
  'team:conversations': () => Result<TeamConversation[]>
  'team:open': (target: ConversationTarget) => Result<TeamConversation>
  'team:conversation': (conversationId: string) => Result<TeamConversation>
  'team:messages': (conversationId: string, query?: MessageQuery) => Result<MessagePage>
  'team:send': (conversationId: string, input: NewMessage) => Result<TeamMessage>
  'team:read': (conversationId: string, messageId?: string | null) => Result<unknown>
  'team:typing': (conversationId: string) => void
  'team:pick-files': () => PickedFile[]
  'team:upload': (token: string) => Result<FileAttachment>
  'team:save-file': (
    conversationId: string,
    file: Pick<FileAttachment, 'fileId' | 'name'>,
  ) => Result<string | null>
  'team:file-preview': (
    conversationId: string,
    file: Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>,
  ) => Result<string>
  'team:viewing': (conversationId: string | null) => void
}
