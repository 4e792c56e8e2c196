// Turns the token and the workspace header of a request into the person who asks and their place in the workspace.

import type { MiddlewareHandler } from 'hono'
import type { House } from '../house'
import type { DriveMark, Vars } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { SessionKind } from './tables'
import { readToken } from './tokens'

export const signedOut = () => new Refusal('unauthorized', 'Your session has ended. Sign in again.')

export const notAMember = () =>
  new Refusal('workspace_access_denied', 'You are not a member of this workspace.', {
    reason: 'not_a_member',
  })

/** The person whose session a request's token belongs to, whatever that session may still lack. */
export async function holderOf(house: House, authorization: string | undefined, kind: SessionKind) {
  const token = /^Bearer (\S+)$/i.exec(authorization ?? '')?.[1]
  const claim = token ? readToken(house, token) : null
  const holder =
    claim &&
    (await house.db
      .selectFrom('sessions')
      .innerJoin('users', 'users.id', 'sessions.user_id')
      .selectAll('users')
      .select(['sessions.two_factor_at', 'sessions.id as session_id'])
      .where('sessions.id', '=', claim.sessionId)
      .where('sessions.kind', '=', kind)
      .where('users.id', '=', claim.userId)
      .executeTakeFirst())
  if (!holder) throw signedOut()
  return holder
}

export type Holder = Awaited<ReturnType<typeof holderOf>>

/** Whether the session lets its holder in: a code that is due comes first. */
export const isComplete = (holder: Holder) =>
  holder.is_active === 1 && (!holder.two_factor || holder.two_factor_at !== null)

/** For routes that anyone signed in may ask, member of the workspace or not. */
export function signedIn(house: House): MiddlewareHandler<Vars> {
  return async (c, next) => {
    const holder = await holderOf(house, c.req.header('authorization'), 'app')
    if (!isComplete(holder)) throw signedOut()
    c.set('person', {
      id: holder.id,
      email: holder.email,
      displayName: holder.display_name,
      sessionId: holder.session_id,
    })
    await next()
  }
}

/** For everything that belongs to a workspace: the one of the header, else the person's own. */
export function inWorkspace(house: House): MiddlewareHandler<Vars> {
  return async (c, next) => {
    const person = c.get('person')
    const asked = c.req.header('x-workspace-id')
    let memberships = house.db
      .selectFrom('members')
      .select(['id', 'workspace_id', 'role'])
      .where('user_id', '=', person.id)
      .where('joined_at', 'is not', null)
      .orderBy('joined_at')
    if (asked) memberships = memberships.where('workspace_id', '=', asked)
    const member = await memberships.executeTakeFirst()
    if (!member) throw notAMember()
    c.set('caller', {
      ...person,
      workspaceId: member.workspace_id,
      memberId: member.id,
      role: member.role,
      drive: readMark(c.req.header('x-drive')),
    })
    await next()
  }
}

function readMark(header: string | undefined): DriveMark | null {
  if (!header) return null
  const [, run, number] = /^([\w-]{1,80}):(\d{1,9})$/.exec(header) ?? []
  if (!run) throw new Refusal('validation_failed', 'The header x-drive has another form: "<run>:<number>".')
  return { run, number: Number(number) }
}
