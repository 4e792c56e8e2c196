// The user's role in their workspaces, which every answer of the services names. The window is told when the role in the
// selected workspace has changed.

import { listeners } from '../listeners'
import { activeUser, selectedWorkspaceId } from './active'

const changes = listeners<[]>('Another role')
export const onRoleChanged = changes.add

/** Roles, by the ids of user and workspace. */
const roles = new Map<string, string>()

/** Notes the role that an answer has named. */
export function noteRole(
  role: string | null | undefined,
  workspaceId: string | null | undefined,
  userId: string | null | undefined = activeUser(),
): void {
  if (!role || !workspaceId || !userId) return
  const key = `${userId} ${workspaceId}`
  const lastRole = roles.get(key)
  roles.set(key, role)
  const hasChanged = lastRole !== undefined && lastRole !== role
  if (hasChanged && workspaceId === selectedWorkspaceId()) changes.tell()
}
