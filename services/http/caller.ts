// Who asks, in which workspace, and what they may do there.

import type { Context, Hono, MiddlewareHandler } from 'hono'
import { may, type Permission, type Role } from '../../common/roles'
import { Refusal } from './refusal'

export interface Person {
  id: string
  email: string
  displayName: string
  sessionId: string
  /** When their session began. */
  signedInAt: string
}

interface Membership {
  workspaceId: string
  memberId: string
  role: Role
}

export interface Caller extends Person, Membership {
  /** As what the request is sent: the work on a run, or (null) a person. */
  drive: DriveMark | null
}

/** Names the run that somebody's application works on, and by which count it does so. */
export interface DriveMark {
  run: string
  number: number
}

export interface Vars {
  Variables: { person: Person; membership: Membership | null; caller: Caller }
}
export type App = Hono<Vars>
export type Request = Context<Vars>

const REFUSED = {
  canManageMembers: 'Only admins can do this.',
  canManageSecrets: 'Only admins can change secrets.',
} as Partial<Record<Permission, string>>

export function mustBeAllowed(caller: Caller, permission: Permission): void {
  if (may(caller.role, permission)) return
  throw new Refusal(
    'forbidden',
    REFUSED[permission] ?? 'Reviewers can view and comment, but not change this.',
  )
}

/** For a whole route: `app.post('/secrets', allowed('canManageSecrets'), …)`. */
export const allowed =
  (permission: Permission): MiddlewareHandler<Vars> =>
  async (c, next) => {
    mustBeAllowed(c.get('caller'), permission)
    await next()
  }
