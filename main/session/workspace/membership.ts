// Who the user is among the members of a workspace: in what others wrote and were given, it tells the user's own.

import type { MeRecord } from '../account-records'
import { call } from '../service/client'
import { activeUser, activeWorkspaceId } from './active'

/** By user and workspace. */
const known = new Map<string, string>()

const keyOf = (userId: string | null | undefined, workspaceId: string | null | undefined) =>
  `${userId} ${workspaceId}`

/** Somebody who left and was invited again is another member, so each answer counts. */
export function noteMembership({ user, workspace, membership }: MeRecord): void {
  if (membership) known.set(keyOf(user?.id, workspace?.id), membership.id)
}

/** In the workspace that the caller works in. Null: nobody can tell now. */
export async function ownMemberId(): Promise<string | null> {
  const id = known.get(keyOf(activeUser(), activeWorkspaceId()))
  if (id) return id
  const me = await call<MeRecord>('GET', '/me')
  if (!me.ok) return null
  noteMembership(me.data)
  return me.data.membership?.id ?? null
}
