/** Keeps the list of conversations in step with what the user opens, reads and writes, until the next answer. */
import type { TeamConversation, TeamMessage } from '../../../main/team/records'

export const upsert = (
  list: readonly TeamConversation[] | null,
  conversation: TeamConversation,
): TeamConversation[] => [conversation, ...(list ?? []).filter(({ id }) => id !== conversation.id)]

/** The same list when there is nothing to change. */
export function withRead(list: TeamConversation[], id: string): TeamConversation[] {
  return list.some(each => each.id === id && each.unreadCount)
    ? list.map(each => (each.id === id ? { ...each, unreadCount: 0 } : each))
    : list
}

/** The same list when it knows this message, or a newer one. */
export function withLast(list: TeamConversation[], message: TeamMessage): TeamConversation[] {
  const { id, conversationId, kind, authorId, authorName, text, createdAt } = message
  const isNews = ({ id: own, lastMessage }: TeamConversation) =>
    own === conversationId && !(Date.parse(lastMessage?.createdAt ?? '') >= Date.parse(createdAt))
  if (!list.some(isNews)) return list
  const preview = text || 'Shared an attachment'
  const lastMessage = { id, kind, authorId, authorName, preview, createdAt }
  return list.map(each =>
    isNews(each) ? { ...each, unreadCount: 0, updatedAt: createdAt, lastMessage } : each,
  )
}
