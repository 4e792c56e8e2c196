// Who the user is among the members of a workspace, and what they may do there. By the member id, the user's own comments,
// runs and tasks are known from those of others.

import { type Permission, permissionsOf } from '../../../common/roles'
import { ok, type Result } from '../../core/result'
import type { MeRecord } from '../account-records'
import { call } from '../service/client'
import { activeUser, activeWorkspaceId } from './active'
import { noteRole } from './role'

/** Member ids, by the ids of user and workspace. */
const memberIds = new Map<string, string>()

const keyOf = (userId: string | null | undefined, workspaceId: string | null | undefined) =>
  `${userId} ${workspaceId}`

/** Who the user is in the workspace that the caller works in, and what they may do there. */
export async function readMe(): Promise<Result<MeRecord>> {
  const me = await call<MeRecord>('GET', '/me')
  if (!me.ok) return me
  const { user, workspace, membership, permissions } = me.data
  // With this, `ownMemberId` needs to ask nobody.
  if (membership) memberIds.set(keyOf(user?.id, workspace?.id), membership.id)
  // Whoever listens for another role of the user is told if this is one.
  noteRole(membership?.role, workspace?.id, user?.id)
  // Older services only name the role.
  return permissions
    ? me
    : ok({ ...me.data, permissions: permissionsOf(membership?.role ?? 'product_builder') })
}

/** Whether the user may do this in the workspace that the caller works in. Null: the service can't be asked now. */
export async function may(permission: Permission): Promise<boolean | null> {
  const me = await readMe()
  return me.ok ? me.data.permissions[permission] : null
}

/** The user's member id in the workspace that the caller works in. Null: the service can't be asked now. */
export async function ownMemberId(): Promise<string | null> {
  const id = memberIds.get(keyOf(activeUser(), activeWorkspaceId()))
  if (id) return id
  const me = await readMe()
  return (me.ok && me.data.membership?.id) || null
}
