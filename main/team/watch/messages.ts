// Tells the user of new messages, unless they have the conversation on their screen.

import { isMentioned } from '../../../common/mentions'
import { inWorkspace, onSessionChange, ownMemberId, readMe } from '../../session'
import { eventId } from '../event-id'
import { prefers, tell } from '../notices'
import {
  listConversations,
  observeConversations,
  readMessages,
  teamOverview,
  viewedConversation,
} from '../people'
import type { TeamConversation } from '../records'
import { isOnline, repeatLook } from './beat'
import { createMessageDetector, type MessageNotice, titleOf } from './message-detector'

/** When the conversations are first looked through, after the start and whenever the session has changed. */
const TEAM_FIRST_MS = 5000
const TEAM_POLL_MS = 15_000
/** The wait after a failure. */
const TEAM_RETRY_MS = 60_000
/** An older server knows no teams. It is only asked again in case somebody updates it. */
const TEAM_UNSUPPORTED_MS = 30 * 60_000

export function watchMessages(): void {
  const detector = createMessageDetector()
  /** When anybody has last read the list, in milliseconds. An open screen reads it as well. */
  let listedAt = 0
  /** Grows with each change of the session: a list from an earlier one is no news for this user. */
  let sessionNumber = 0
  let queue: Promise<unknown> = Promise.resolve()

  async function tellNew(
    conversations: TeamConversation[],
    workspaceId: string | null,
    sessionOfList: number,
  ) {
    const memberId = await ownMemberId()
    if (sessionOfList !== sessionNumber) return
    for (const notice of detector.observe(conversations, workspaceId, memberId)) {
      if (notice.conversationId !== viewedConversation()) await announce(notice)
    }
  }

  // The lists are compared one after the other, in the order in which they were read.
  observeConversations((conversations, workspaceId) => {
    listedAt = Date.now()
    const sessionOfList = sessionNumber
    const compared = inWorkspace(workspaceId, () =>
      queue.then(() => tellNew(conversations, workspaceId, sessionOfList)),
    )
    queue = compared.catch(error => console.error('[plovin] Messages:', error))
  })

  const nextLook = repeatLook(TEAM_FIRST_MS, async () => {
    const listAgeMs = Date.now() - listedAt
    if (!isOnline()) return TEAM_POLL_MS
    if (listAgeMs < TEAM_POLL_MS) return TEAM_POLL_MS - listAgeMs
    // The observer above gets this list, too.
    const listed = await listConversations()
    if (listed.ok) return TEAM_POLL_MS
    return listed.error.code === 'team_unsupported' ? TEAM_UNSUPPORTED_MS : TEAM_RETRY_MS
  })

  onSessionChange(() => {
    sessionNumber++
    detector.reset()
    listedAt = 0
    nextLook.in(TEAM_FIRST_MS)
  })
}

/** Without a wish to hear of all messages, the user only hears of those that mention them. */
async function announce(notice: MessageNotice): Promise<void> {
  const isWanted = prefers('teamMessages')
  const shownNotice = isWanted ? notice : prefers('mentions') && (await mentionIn(notice))
  if (!shownNotice) return
  const { conversationId, messageId, title, body } = shownNotice
  tell({
    pref: isWanted ? 'teamMessages' : 'mentions',
    id: eventId(conversationId, messageId),
    title,
    body,
    inbox: {
      kind: 'team',
      meta: 'Team · Messages',
      tone: 'accent',
      icon: 'message-square',
      actionLabel: 'Open chat',
      actionIcon: 'message-square',
      open: { type: 'conversation', conversationId },
    },
  })
}

/**
 * The newest of the new messages that mentions the user. It needn't be the last one. They are read for this, since the list of
 * conversations only has the beginning of the last.
 */
async function mentionIn(notice: MessageNotice): Promise<MessageNotice | null> {
  const { conversationId, count, projectName } = notice
  const [me, read, team] = await Promise.all([
    readMe(),
    readMessages(conversationId, { limit: count }),
    teamOverview(),
  ])
  if (!me.ok || !read.ok) return null
  const { membership, user } = me.data
  const name = membership?.displayName ?? user.displayName
  const names = team.ok ? team.data.members.map(({ displayName }) => displayName) : []
  const message = read.data.messages.findLast(
    ({ authorId, text }) => authorId !== membership?.id && isMentioned(text, name, names),
  )
  if (!message) return null
  const { id: messageId, authorName, text } = message
  return { ...notice, messageId, title: titleOf(authorName, projectName), body: text }
}
