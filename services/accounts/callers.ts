// Turns the token and the workspace header of a request into the person who asks and their place in the workspace.

import type { MiddlewareHandler } from 'hono'
import { type Expression, type Selectable, type SqlBool, sql } from 'kysely'
import { ACCESS_DENIED, NOT_A_MEMBER } from '../../common/refusals'
import { ROLES, type Role } from '../../common/roles'
import type { House } from '../house'
import type { DriveMark, RequestVariables, TokenClaim } from '../http/caller'
import { mayBeLarge } from '../http/large'
import { Refusal } from '../http/refusal'
import type { Db } from '../storage/records'
import type { AccountTables, SessionKind } from './tables'
import { readToken } from './tokens'

export const signedOut = () => new Refusal('unauthorized', 'Your session has ended. Sign in again.')

export const notAMember = () =>
  new Refusal(ACCESS_DENIED, 'You are not a member of this workspace.', {
    reason: NOT_A_MEMBER,
  })

/** Somebody with an account, and the session by which they ask. */
export interface Holder extends Selectable<AccountTables['users']> {
  session_id: string
  /** When the session passed its second factor; null while it hasn't. */
  two_factor_at: string | null
  signedInAt: string
}

/**
 * A condition of a query: the session began after the person was removed from the
 * workspace, or they never were. Whoever was removed comes back with a new sign-in
 * only, since the old one may be on a computer that somebody else has by now.
 */
export const isSessionAfterRemoval = (
  signedInAt: string | Expression<string> = sql.ref('sessions.created_at'),
) => sql<SqlBool>`(members.removed_at is null or members.removed_at < ${signedInAt})`

/** The person whose session a request's token belongs to, whatever that session may still lack. */
export async function holderOf(
  house: House,
  authorization: string | undefined,
  kind: SessionKind,
): Promise<Holder> {
  const claim = await readClaim(house, authorization)
  const holder = claim && (await selectHolder(house, claim, kind).executeTakeFirst())
  if (!holder) throw signedOut()
  return holder
}

/** What the token in a request's header claims. Null: there is none, or it isn't valid. */
async function readClaim(house: House, authorization: string | undefined): Promise<TokenClaim | null> {
  const token = /^Bearer (\S+)$/i.exec(authorization ?? '')?.[1]
  return token ? readToken(house, token) : null
}

/** The query for the session that a token claims, together with its user. */
const selectHolder = (house: House, claim: TokenClaim, kind: SessionKind) =>
  house.db
    .selectFrom('sessions')
    .innerJoin('users', 'users.id', 'sessions.user_id')
    .selectAll('users')
    .select(['sessions.two_factor_at', 'sessions.id as session_id', 'sessions.created_at as signedInAt'])
    .where('sessions.id', '=', claim.sessionId)
    .where('sessions.kind', '=', kind)
    .where('users.id', '=', claim.userId)

/** Whether the session lets its holder in. It doesn't while the code from their mail is still due. */
export const isFullySignedIn = (holder: Holder) =>
  holder.is_active === 1 && (!holder.two_factor || holder.two_factor_at !== null)

/** A workspace that this session lets its holder into, where they have one of these roles. */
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
    .where(isSessionAfterRemoval(holder.signedInAt))
    .executeTakeFirst()

/**
 * Keeps out whoever has no token of this server. For a large request, their session has to last, too: while it arrives, it takes
 * up what this person may send at once, and a stolen token is valid for a while after they have signed out.
 */
export function withToken(house: House): MiddlewareHandler<RequestVariables> {
  return async (c, next) => {
    const claim = await readClaim(house, c.req.header('authorization'))
    if (!claim) throw signedOut()
    if (mayBeLarge(c)) {
      const holder = await selectHolder(house, claim, 'app').executeTakeFirst()
      if (!holder || !isFullySignedIn(holder)) throw signedOut()
    }
    c.set('claim', claim)
    await next()
  }
}

/**
 * Stands before routes that anyone who is signed in may ask, member of the workspace or not. It comes behind `withToken`,
 * and once the whole request is there: that may take an hour, in which somebody can be removed.
 */
export function signedIn(house: House): MiddlewareHandler<RequestVariables> {
  return async (c, next) => {
    // Every request comes by here, so one query answers both who asks and where they belong.
    const wantedWorkspace = c.req.header('x-workspace-id')
    const holder = await selectHolder(house, c.get('claim'), 'app')
      .leftJoin('members', join =>
        join
          .onRef('members.user_id', '=', 'users.id')
          .on('members.joined_at', 'is not', null)
          .on(isSessionAfterRemoval())
          .$call(on => (wantedWorkspace ? on.on('members.workspace_id', '=', wantedWorkspace) : on)),
      )
      .select(['members.id as member_id', 'members.workspace_id', 'members.role'])
      .orderBy('members.joined_at')
      .executeTakeFirst()
    if (!holder || !isFullySignedIn(holder)) throw signedOut()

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

/** Stands before routes of a workspace: the one that the header names, or else the first that the person joined. */
export const inWorkspace: MiddlewareHandler<RequestVariables> = async (c, next) => {
  const membership = c.get('membership')
  if (!membership) throw notAMember()
  c.set('caller', { ...c.get('person'), ...membership, drive: readDriveMark(c.req.header('x-drive')) })
  await next()
}

/** Reads a header such as "run_4x…:3". Null: a person asks, and no application that works on a run. */
function readDriveMark(header: string | undefined): DriveMark | null {
  if (!header) return null
  const [, run, number] = /^([\w-]{1,80}):(\d{1,9})$/.exec(header) ?? []
  if (!run) throw new Refusal('validation_failed', 'The header x-drive has another form: "<run>:<number>".')
  return { run, number: Number(number) }
}
