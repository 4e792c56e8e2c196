// The user's role in their workspaces, as every answer of the services names it. The window hears when the one in the
// selected workspace has become another.

import { listeners } from '../listeners'
import { activeUser, selectedWorkspaceId } from './active'

const changes = listeners<[]>('Another role')
export const onRoleChanged = changes.add

/** By user and workspace. */
const roles = new Map<string, string>()

/** `role` is missing in the answers of older services. */
export function roleTold(
  role: string | null | undefined,
  workspaceId: string | null | undefined,
  userId: string | null | undefined = activeUser(),
): void {
  if (!role || !workspaceId || !userId) return
  const key = `${userId} ${workspaceId}`
  const before = roles.get(key)
  roles.set(key, role)
  if (before && before !== role && workspaceId === selectedWorkspaceId()) changes.tell()
}
