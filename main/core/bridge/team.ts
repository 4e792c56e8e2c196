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
  /** Tells the others what the user has on the screen. Null: nobody is signed in any more. */
  presence: ask<(report: PresenceReport | null) => void>(),
  conversations: ask<() => Result<TeamConversation[]>>(),
  /** The conversation with a member or about a project. It is created if there is none. */
  open: ask<(target: ConversationTarget) => Result<TeamConversation>>(),
  conversation: ask<(conversationId: string) => Result<TeamConversation>>(),
  messages: ask<(conversationId: string, query?: MessageQuery) => Result<MessagePage>>(),
  send: ask<(conversationId: string, input: NewMessage) => Result<TeamMessage>>(),
  /** Marks a conversation as read up to a message, or all of it. */
  read: ask<(conversationId: string, messageId?: string | null) => Result<unknown>>(),
  /** Tells the others that the user is typing there. */
  typing: ask<(conversationId: string) => void>(),
  /** Lets the user choose files to share. Only `upload` sends them, each by its token. */
  pickFiles: ask<() => PickedFile[]>(),
  upload: ask<(token: string) => Result<FileAttachment>>(),
  /** Answers where the file was saved. Null: the user has closed the dialog. */
  saveFile:
    ask<(conversationId: string, file: Pick<FileAttachment, 'fileId' | 'name'>) => Result<string | null>>(),
  /** Answers a data URL for an `<img>`. */
  filePreview:
    ask<
      (
        conversationId: string,
        file: Pick<FileAttachment, 'fileId' | 'name' | 'contentType'>,
      ) => Result<string>
    >(),
  /** Tells which conversation the window shows, since its new messages need no notice. Null: none. */
  viewing: ask<(conversationId: string | null) => void>(),
})

const IMAGE_NAME = /\.(avif|bmp|gif|heic|heif|jpe?g|png|svg|webp)$/i

/** Whether a file is shown as a picture. */
export const isImageFile = ({ name, contentType }: Pick<FileAttachment, 'name' | 'contentType'>): boolean =>
  /^image\//i.test(contentType) || IMAGE_NAME.test(name)
