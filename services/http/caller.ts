// Who asks, in which workspace, and what they may do there.

import type { Context, Hono, MiddlewareHandler } from 'hono'
import type { Role } from '../accounts/tables'
import { Refusal } from './refusal'

export interface Person {
  id: string
  email: string
  displayName: string
  sessionId: string
}

export interface Membership {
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

const ALL: readonly Role[] = ['admin', 'product_builder', 'reviewer']
const BUILDERS: readonly Role[] = ['admin', 'product_builder']

export const PERMISSIONS = {
  canManageMembers: ['admin'],
  canManageSecrets: ['admin'],
  canManageIntegrations: BUILDERS,
  canManageTemplates: BUILDERS,
  canApproveDocuments: BUILDERS,
  canApproveCode: BUILDERS,
  canDeploy: BUILDERS,
  canComment: ALL,
} as const satisfies Record<string, readonly Role[]>

export type Permission = keyof typeof PERMISSIONS

/** `role` null: no member, who may do nothing. */
export function permissionsOf(role: Role | null): Record<Permission, boolean> {
  return Object.fromEntries(
    Object.entries(PERMISSIONS).map(([name, roles]) => [
      name,
      (roles as readonly (Role | null)[]).includes(role),
    ]),
  ) as Record<Permission, boolean>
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
  if ((PERMISSIONS[permission] as readonly Role[]).includes(caller.role)) return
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
