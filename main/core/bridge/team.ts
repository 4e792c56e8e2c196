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
import { ask, channels } from './operations'

export const TeamChannels = channels('team:', {
  overview: ask<() => Result<TeamOverview>>(),
  member: ask<(memberId: string) => Result<TeamMember>>(),
  presence: ask<(report: PresenceReport | null) => void>(),
  conversations: ask<() => Result<TeamConversation[]>>(),
  open: ask<(target: ConversationTarget) => Result<TeamConversation>>(),
  conversation: ask<(conversationId: string) => Result<TeamConversation>>(),
  messages: ask<(conversationId: string, query?: MessageQuery) => Result<MessagePage>>(),
  send: ask<(conversationId: string, input: NewMessage) => Result<TeamMessage>>(),
  read: ask<(conversationId: string, messageId?: string | null) => Result<unknown>>(),
  typing: ask<(conversationId: string) => void>(),
  pickFiles: ask<() => PickedFile[]>(),
  upload: ask<(token: string) => Result<FileAttachment>>(),
  saveFile:
    ask<(conversationId: string, file: Pick<FileAttachment, 'fileId' | 'name'>) => Result<string | null>>(),
  filePreview:
    ask<
      (
        conversationId: string,
        file: Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>,
      ) => Result<string>
    >(),
  viewing: ask<(conversationId: string | null) => void>(),
})

const IMAGE_NAME = /\.(avif|bmp|gif|heic|heif|jpe?g|png|svg|webp)$/i

/** Whether a file is shown as a picture. */
export const isImageFile = ({ name, contentType }: Pick<FileAttachment, 'name' | 'contentType'>): boolean =>
  /^image\//i.test(contentType) || IMAGE_NAME.test(name)
