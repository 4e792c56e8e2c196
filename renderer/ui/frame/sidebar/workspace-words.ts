/** How workspaces and the roles in them are named. */
import type { WorkspaceKind, WorkspaceSummary } from '../../../../main/session/account-records'
import { ROLE_LABEL } from '../../format'

export const KIND_LABEL: Record<WorkspaceKind, string> = {
  personal: 'Personal',
  organization: 'Organization',
}

/** What the user is there, or why they can't go there. */
export function workspaceCaption({
  available,
  reason,
  role,
  isOwner,
}: Pick<WorkspaceSummary, 'available' | 'reason' | 'role' | 'isOwner'>): string {
  if (!available) return reason === 'not_a_member' ? 'No longer a member' : 'Unavailable'
  return isOwner ? `${ROLE_LABEL[role]} · Owner` : ROLE_LABEL[role]
}
