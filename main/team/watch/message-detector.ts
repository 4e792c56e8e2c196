// Compares each list of conversations with the one before, and makes notices of what is new.

import { clip } from '../notices'
import type { TeamConversation } from '../records'

export interface MessageNotice {
  conversationId: string
  messageId: string
  title: string
  body: string
  /** The project that the conversation is about. Null: it is between two people. */
  projectName: string | null
  /** How many new messages it stands for. */
  count: number
}

interface SeenConversation {
  messageId: string | null
  unread: number
}

export function createMessageDetector() {
  let workspace: string | null | undefined
  let seenConversations = new Map<string, SeenConversation>()
  return {
    /**
     * Answers what is new since the last list. The first list of a workspace gives no notices, because nothing is known to compare it with.
     */
    observe(
      conversations: readonly TeamConversation[],
      workspaceId: string | null,
      ownMemberId: string | null,
    ): MessageNotice[] {
      const isBaseline = workspace === undefined || workspace !== workspaceId
      const seenBefore = isBaseline ? new Map<string, SeenConversation>() : seenConversations
      workspace = workspaceId
      seenConversations = new Map(
        conversations.map(each => [
          each.id,
          { messageId: each.lastMessage?.id ?? null, unread: unreadOf(each) },
        ]),
      )
      if (isBaseline) return []
      return conversations.flatMap(each => {
        const { lastMessage } = each
        const unread = unreadOf(each)
        const last = seenBefore.get(each.id)
        if (lastMessage?.kind !== 'text' || !unread || lastMessage.id === last?.messageId) return []
        if (isOwn(each, ownMemberId)) return []
        // The number may even have sunk, when earlier messages were read since. But one is new.
        const addedUnread = unread - (last?.unread ?? 0)
        return [noticeOf(each, addedUnread > 0 ? addedUnread : 1)]
      })
    },
    reset() {
      workspace = undefined
    },
  }
}

const unreadOf = ({ unreadCount }: TeamConversation): number => Math.max(0, unreadCount || 0)

/** Whether the user has written the last message. Between two people, that is so if the other one hasn't. */
function isOwn({ kind, memberId, lastMessage }: TeamConversation, ownMemberId: string | null): boolean {
  const author = lastMessage?.authorId
  return Boolean(author) && (author === ownMemberId || (kind === 'direct' && author !== memberId))
}

function noticeOf(conversation: TeamConversation, count: number): MessageNotice {
  const { id, kind, title, project, lastMessage } = conversation
  const author = lastMessage?.authorName.trim() || (kind === 'direct' ? title : 'A teammate')
  const projectName = kind === 'project' ? project?.name || title : null
  const preview = clip(lastMessage?.preview) || 'Sent a message'
  return {
    conversationId: id,
    messageId: lastMessage?.id ?? '',
    title: titleOf(author, projectName),
    projectName,
    body: count > 1 ? `${preview} (+${count - 1} more)` : preview,
    count,
  }
}

export const titleOf = (author: string, projectName: string | null): string =>
  projectName ? `${author} · ${projectName}` : author
