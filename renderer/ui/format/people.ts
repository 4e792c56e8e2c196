/** How people's roles are named, and where their conversations are shown. */
import type { WorkspaceMember } from '../../../main/session/account-records'

type Role = WorkspaceMember['role']

export const ROLE_LABEL: Readonly<Record<Role, string>> = {
  admin: 'Admin',
  product_builder: 'Product builder',
  reviewer: 'Reviewer',
}

export const conversationPath = (id: string) => `/team/messages/${encodeURIComponent(id)}`

/** "Ines Moreau" → "Ines" */
export const firstName = (name: string) => name.trim().split(/\s+/)[0] ?? ''

export const roleLabel = ({ isOwner, role }: { isOwner: boolean; role: Role }): string =>
  isOwner ? 'Owner' : ROLE_LABEL[role]
