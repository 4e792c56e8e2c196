// Asks the pipeline service about the members of the workspace and their conversations. What the screens send is checked here first.

import { isId } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import { activeWorkspaceId, call, orNoTeam, path, send } from '../../session'
import type {
  ConversationTarget,
  MessagePage,
  MessageQuery,
  NewMessage,
  TeamConversation,
  TeamMember,
  TeamMessage,
  TeamOverview,
} from '../records'
import { cleanMessage } from './outgoing'

const PAGE = 50
const LONGEST_PAGE = 100

const invalid = (message: string) => fail('validation_failed', message)
const unknownConversation = () => invalid('Unknown conversation.')

export const overview = () => orNoTeam(call<TeamOverview>('GET', '/team'))

export const member = async (id: string): Promise<Result<TeamMember>> =>
  isId(id) ? orNoTeam(call<TeamMember>('GET', path`/team/members/${id}`)) : invalid('Unknown member.')

type Observer = (conversations: TeamConversation[], workspaceId: string | null) => void

let observer: Observer | null = null

/** Lets one observer see every list that anybody reads, so that notices need few reads of their own. */
export function observeConversations(next: Observer | null): void {
  observer = next
}

/** The user's conversations. The one with the newest message is the first. */
export async function listConversations(): Promise<Result<TeamConversation[]>> {
  const workspaceId = activeWorkspaceId()
  const listed = await orNoTeam(call<TeamConversation[]>('GET', '/team/conversations'))
  // If the user has left the workspace meanwhile, the list isn't news for anybody.
  if (listed.ok && workspaceId === activeWorkspaceId()) notifyObserver(listed.data, workspaceId)
  return listed
}

function notifyObserver(conversations: TeamConversation[], workspaceId: string | null): void {
  try {
    observer?.(conversations, workspaceId)
  } catch (error) {
    console.error('[plovin] Watching the conversations:', error)
  }
}

/** Opens the conversation with a member or about a project. The service creates it if there is none. */
export async function openConversation(target: ConversationTarget): Promise<Result<TeamConversation>> {
  const targets = Object.entries(target ?? {}).filter(
    ([key, id]) => (key === 'memberId' || key === 'projectId') && isId(id),
  )
  if (targets.length !== 1) return invalid('Pick a member or a project to talk to.')
  return orNoTeam(call<TeamConversation>('POST', '/team/conversations', Object.fromEntries(targets)))
}

export const conversation = async (id: string): Promise<Result<TeamConversation>> =>
  isId(id) ? orNoTeam(call<TeamConversation>('GET', path`/team/conversations/${id}`)) : unknownConversation()

/** Cursors come from the service, so anything else can't be one. */
const isCursor = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,512}$/.test(value)

export async function readMessages(id: string, query?: MessageQuery): Promise<Result<MessagePage>> {
  if (!isId(id)) return unknownConversation()
  const { limit, before, after } = query ?? {}
  const size = Number.isInteger(limit) ? Math.min(Math.max(limit!, 1), LONGEST_PAGE) : PAGE
  const parameters = new URLSearchParams({ limit: String(size) })
  if (isCursor(before)) parameters.set('before', before)
  else if (isCursor(after)) parameters.set('after', after)
  const route = path`/team/conversations/${id}/messages`
  const read = await orNoTeam(send<TeamMessage[] | null>('GET', `${route}?${parameters}`))
  if (!read.ok) return read
  const { data, meta } = read.data
  const { page, typing } = (meta ?? {}) as {
    page?: Partial<Pick<MessagePage, 'hasMore' | 'nextCursor'>>
    typing?: MessagePage['typing']
  }
  return ok({
    messages: data ?? [],
    hasMore: Boolean(page?.hasMore),
    nextCursor: page?.nextCursor ?? null,
    typing: Array.isArray(typing) ? typing : [],
  })
}

/** Sends a message. If it is sent again with the same `clientId`, it is still one message. */
export async function sendMessage(id: string, input: NewMessage): Promise<Result<TeamMessage>> {
  if (!isId(id)) return unknownConversation()
  const message = cleanMessage(input)
  if (!message.ok) return message
  return orNoTeam(call<TeamMessage>('POST', path`/team/conversations/${id}/messages`, message.data))
}

/** Marks a conversation as read up to a message, or all of it. */
export async function markRead(id: string, messageId?: string | null): Promise<Result<unknown>> {
  if (!isId(id)) return unknownConversation()
  const upTo = isId(messageId) ? { messageId } : {}
  return orNoTeam(call('POST', path`/team/conversations/${id}/read`, upTo))
}

export async function tellTyping(id: string): Promise<void> {
  if (isId(id)) await send('POST', path`/team/conversations/${id}/typing`)
}
