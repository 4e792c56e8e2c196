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
  /** Set when an application sends the request for the run that it works on. Null: a person does something. */
  drive: DriveMark | null
}

/** What an application sends along that works on a run. */
export interface DriveMark {
  run: string
  /** Grows whenever another computer takes the run over: with an older number, the application has lost it. */
  number: number
}

/** What the token of a request says, before anybody has looked whether that still holds. */
export interface TokenClaim {
  userId: string
  sessionId: string
}

export interface RequestVariables {
  Variables: { claim: TokenClaim; person: Person; membership: Membership | null; caller: Caller }
}
export type App = Hono<RequestVariables>
export type Request = Context<RequestVariables>

/** What people read who lack a permission. Without a sentence here, they get the one for reviewers. */
const REFUSALS = {
  canManageMembers: 'Only admins can do this.',
  canManageSecrets: 'Only admins can change secrets.',
} as Partial<Record<Permission, string>>

export function mustBeAllowed(caller: Caller, permission: Permission): void {
  if (may(caller.role, permission)) return
  throw new Refusal(
    'forbidden',
    REFUSALS[permission] ?? 'Reviewers can view and comment, but not change this.',
  )
}

/** Keeps everybody without a permission from a whole route: `app.post('/secrets', allowed('canManageSecrets'), …)`. */
export const allowed =
  (permission: Permission): MiddlewareHandler<RequestVariables> =>
  async (c, next) => {
    mustBeAllowed(c.get('caller'), permission)
    await next()
  }
