/** Changes to the list of conversations that show at once what the user has opened, read or written. */
import type { TeamConversation, TeamMessage } from '../../../main/team/records'

/** Puts a conversation at the top of the list, also if it is in there already. */
export const upsert = (
  list: readonly TeamConversation[] | null,
  conversation: TeamConversation,
): TeamConversation[] => [conversation, ...(list ?? []).filter(({ id }) => id !== conversation.id)]

/**
 * The conversation with nothing unread, and with `latest` as its last message if that is newer. It is the same object if
 * nothing has changed.
 */
export function asRead(conversation: TeamConversation, latest?: TeamMessage): TeamConversation {
  const { lastMessage, unreadCount } = conversation
  const isUpToDate = !latest || Date.parse(lastMessage?.createdAt ?? '') >= Date.parse(latest.createdAt)
  if (isUpToDate) {
    return unreadCount ? { ...conversation, unreadCount: 0 } : conversation
  }
  const { id, kind, authorId, authorName, text, createdAt } = latest
  const preview = text || 'Shared an attachment'
  return {
    ...conversation,
    unreadCount: 0,
    updatedAt: createdAt,
    lastMessage: { id, kind, authorId, authorName, preview, createdAt },
  }
}
