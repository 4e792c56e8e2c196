// Turns the token and the workspace header of a request into the person who asks and their place in the workspace.

import type { MiddlewareHandler } from 'hono'
import { type Expression, type SqlBool, sql } from 'kysely'
import { ACCESS_DENIED, NOT_A_MEMBER } from '../../common/refusals'
import { ROLES, type Role } from '../../common/roles'
import type { House } from '../house'
import type { DriveMark, RequestVariables } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { Db } from '../storage/records'
import type { SessionKind } from './tables'
import { readToken } from './tokens'

export const signedOut = () => new Refusal('unauthorized', 'Your session has ended. Sign in again.')

export const notAMember = () =>
  new Refusal(ACCESS_DENIED, 'You are not a member of this workspace.', {
    reason: NOT_A_MEMBER,
  })

/**
 * Whether a session that began then counts for a row of `members`. Whoever was removed comes back with a new sign-in: the
 * old one may be on a computer that somebody else has by now.
 */
export const isSinceRemoval = (signedInAt: string | Expression<string> = sql.ref('sessions.created_at')) =>
  sql<SqlBool>`(members.removed_at is null or members.removed_at < ${signedInAt})`

/** The person whose session a request's token belongs to, whatever that session may still lack. */
export async function holderOf(house: House, authorization: string | undefined, kind: SessionKind) {
  const { rows } = (await sessionOf(house, authorization, kind)) ?? {}
  const holder = await rows?.executeTakeFirst()
  if (!holder) throw signedOut()
  return holder
}

/** In a record, since a promise of a query would be taken for one of its answer. */
async function sessionOf(house: House, authorization: string | undefined, kind: SessionKind) {
  const token = /^Bearer (\S+)$/i.exec(authorization ?? '')?.[1]
  const claim = token && (await readToken(house, token))
  if (!claim) return null
  const rows = house.db
    .selectFrom('sessions')
    .innerJoin('users', 'users.id', 'sessions.user_id')
    .selectAll('users')
    .select(['sessions.two_factor_at', 'sessions.id as session_id', 'sessions.created_at as signedInAt'])
    .where('sessions.id', '=', claim.sessionId)
    .where('sessions.kind', '=', kind)
    .where('users.id', '=', claim.userId)
  return { rows }
}

export type Holder = Awaited<ReturnType<typeof holderOf>>

/** Whether the session lets its holder in: a code that is due comes first. */
export const isComplete = (holder: Holder) =>
  holder.is_active === 1 && (!holder.two_factor || holder.two_factor_at !== null)

/** A workspace that this session lets its holder into, as one of these. */
export const workspaceOf = (
  db: Db,
  holder: Pick<Holder, 'id' | 'signedInAt'>,
  roles: readonly Role[] = ROLES,
) =>
  db
    .selectFrom('members')
    .select('workspace_id as id')
    .where('user_id', '=', holder.id)
    .where('role', 'in', roles)
    .where('joined_at', 'is not', null)
    .where(isSinceRemoval(holder.signedInAt))
    .executeTakeFirst()

/** For routes that anyone signed in may ask, member of the workspace or not. */
export function signedIn(house: House): MiddlewareHandler<RequestVariables> {
  return async (c, next) => {
    const asked = c.req.header('x-workspace-id')
    // Every request comes by here, so who asks and where they belong are one question.
    const { rows } = (await sessionOf(house, c.req.header('authorization'), 'app')) ?? {}
    const holder = await rows
      ?.leftJoin('members', join =>
        join
          .onRef('members.user_id', '=', 'users.id')
          .on('members.joined_at', 'is not', null)
          .on(isSinceRemoval())
          .$call(on => (asked ? on.on('members.workspace_id', '=', asked) : on)),
      )
      .select(['members.id as member_id', 'members.workspace_id', 'members.role'])
      .orderBy('members.joined_at')
      .executeTakeFirst()
    if (!holder || !isComplete(holder)) throw signedOut()
    c.set('person', {
      id: holder.id,
      email: holder.email,
      displayName: holder.display_name,
      sessionId: holder.session_id,
      signedInAt: holder.signedInAt,
    })
    const { member_id: memberId, workspace_id: workspaceId, role } = holder
    c.set('membership', memberId && workspaceId && role ? { memberId, workspaceId, role } : null)
    await next()
    // An open window learns from any answer that somebody has given its user another role.
    if (role) c.header('x-role', role)
  }
}

/** For everything that belongs to a workspace: the one of the header, else the person's own. */
export const inWorkspace: MiddlewareHandler<RequestVariables> = async (c, next) => {
  const membership = c.get('membership')
  if (!membership) throw notAMember()
  c.set('caller', { ...c.get('person'), ...membership, drive: readMark(c.req.header('x-drive')) })
  await next()
}

function readMark(header: string | undefined): DriveMark | null {
  if (!header) return null
  const [, run, number] = /^([\w-]{1,80}):(\d{1,9})$/.exec(header) ?? []
  if (!run) throw new Refusal('validation_failed', 'The header x-drive has another form: "<run>:<number>".')
  return { run, number: Number(number) }
}
