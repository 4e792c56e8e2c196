// Turns the token and the workspace header of a request into the person who asks and their place in the workspace.

import type { MiddlewareHandler } from 'hono'
import type { House } from '../house'
import type { Vars } from '../http/caller'
import { Refusal } from '../http/refusal'
import { readToken } from './tokens'

const signedOut = () => new Refusal('unauthorized', 'Your session has ended. Sign in again.')

/** For routes that anyone signed in may ask, member of the workspace or not. */
export function signedIn(house: House): MiddlewareHandler<Vars> {
  return async (c, next) => {
    const token = /^Bearer (\S+)$/i.exec(c.req.header('authorization') ?? '')?.[1]
    const claim = token ? readToken(house, token) : null
    if (!claim) throw signedOut()
    const person = await house.db
      .selectFrom('sessions')
      .innerJoin('users', 'users.id', 'sessions.user_id')
      .select(['users.id', 'users.email', 'users.display_name', 'users.is_active', 'users.two_factor'])
      .select('sessions.two_factor_at')
      .where('sessions.id', '=', claim.sessionId)
      .where('users.id', '=', claim.userId)
      .executeTakeFirst()
    if (!person?.is_active || (person.two_factor && !person.two_factor_at)) throw signedOut()
    c.set('person', {
      id: person.id,
      email: person.email,
      displayName: person.display_name,
      sessionId: claim.sessionId,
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
    if (!member) {
      throw new Refusal('workspace_access_denied', 'You are not a member of this workspace.', {
        reason: 'not_a_member',
      })
    }
    c.set('caller', { ...person, workspaceId: member.workspace_id, memberId: member.id, role: member.role })
    await next()
  }
}
