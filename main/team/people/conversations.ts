// Who is in the workspace, and what they tell each other, as the pipeline service has it. What the screens ask for is
// checked here before anything goes out.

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

/** Those of the user, the one with the newest message first. */
export async function listConversations(): Promise<Result<TeamConversation[]>> {
  const workspaceId = activeWorkspaceId()
  const listed = await orNoTeam(call<TeamConversation[]>('GET', '/team/conversations'))
  // Nothing is news in a workspace that the user has left meanwhile.
  if (listed.ok && workspaceId === activeWorkspaceId()) tell(listed.data, workspaceId)
  return listed
}

function tell(conversations: TeamConversation[], workspaceId: string | null): void {
  try {
    observer?.(conversations, workspaceId)
  } catch (error) {
    console.error('[plovin] Watching the conversations:', error)
  }
}

/** The service creates it when there is none yet. */
export async function openConversation(target: ConversationTarget): Promise<Result<TeamConversation>> {
  const wanted = Object.entries(target ?? {}).filter(
    ([key, id]) => (key === 'memberId' || key === 'projectId') && isId(id),
  )
  if (wanted.length !== 1) return invalid('Pick a member or a project to talk to.')
  return orNoTeam(call<TeamConversation>('POST', '/team/conversations', Object.fromEntries(wanted)))
}

export const conversation = async (id: string): Promise<Result<TeamConversation>> =>
  isId(id) ? orNoTeam(call<TeamConversation>('GET', path`/team/conversations/${id}`)) : unknownConversation()

const isCursor = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,512}$/.test(value)

export async function readMessages(id: string, query?: MessageQuery): Promise<Result<MessagePage>> {
  if (!isId(id)) return unknownConversation()
  const { limit, before, after } = query ?? {}
  const size = Number.isInteger(limit) ? Math.min(Math.max(limit!, 1), LONGEST_PAGE) : PAGE
  const asked = new URLSearchParams({ limit: String(size) })
  if (isCursor(before)) asked.set('before', before)
  else if (isCursor(after)) asked.set('after', after)
  const read = await orNoTeam(
    send<TeamMessage[] | null>('GET', `${path`/team/conversations/${id}/messages`}?${asked}`),
  )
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

/** Sent again under the same `clientId`, it is still one message. */
export async function sendMessage(id: string, input: NewMessage): Promise<Result<TeamMessage>> {
  if (!isId(id)) return unknownConversation()
  const message = cleanMessage(input)
  if (!message.ok) return message
  return orNoTeam(call<TeamMessage>('POST', path`/team/conversations/${id}/messages`, message.data))
}

/** Up to this message; without one, all of it. */
export async function markRead(id: string, messageId?: string | null): Promise<Result<unknown>> {
  if (!isId(id)) return unknownConversation()
  const upTo = isId(messageId) ? { messageId } : {}
  return orNoTeam(call('POST', path`/team/conversations/${id}/read`, upTo))
}

export async function tellTyping(id: string): Promise<void> {
  if (isId(id)) await send('POST', path`/team/conversations/${id}/typing`)
}
