/** Keeps the list of conversations in step with what the user opens, reads and writes, until the next answer. */
import type { TeamConversation, TeamMessage } from '../../../main/team/records'

export const upsert = (
  list: readonly TeamConversation[] | null,
  conversation: TeamConversation,
): TeamConversation[] => [conversation, ...(list ?? []).filter(({ id }) => id !== conversation.id)]

/** As it is while it is open: read, up to this message. The same record when it says so already. */
export function asRead(conversation: TeamConversation, latest?: TeamMessage): TeamConversation {
  const { lastMessage, unreadCount } = conversation
  if (!latest || Date.parse(lastMessage?.createdAt ?? '') >= Date.parse(latest.createdAt)) {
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
