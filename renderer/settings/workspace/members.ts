/** What the workspace's settings say about members, their invites and their roles. */
import type { WorkspaceMember, WorkspaceRole } from '../../../main/session/account-records'
import { formatWhen, ROLE_LABEL } from '../../ui/format'
import type { StatusDotProps } from '../../ui/kit/display/pills'

type Role = WorkspaceMember['role']
type Permissions = WorkspaceRole['permissions']

export const ROLES = Object.keys(ROLE_LABEL) as Role[]

const canBuild = (may: Permissions) => may.canApproveDocuments || may.canDeploy

/** The rows of the table of privileges, and which permissions each one takes. */
export const PRIVILEGES: { label: string; allows: (may: Permissions) => boolean }[] = [
  { label: 'Invite and remove members', allows: may => may.canManageMembers },
  {
    label: 'Manage providers and secrets',
    allows: may => may.canManageIntegrations && may.canManageSecrets !== false,
  },
  { label: 'Edit pipeline templates', allows: may => may.canManageTemplates },
  { label: 'Create and delete projects', allows: canBuild },
  { label: 'Run pipelines and edit stage inputs', allows: canBuild },
  {
    label: 'Approve or reject stage reviews',
    allows: may => may.canApproveDocuments && may.canApproveCode,
  },
  { label: 'Comment on artifacts', allows: may => may.canComment },
  { label: 'View projects, runs and artifacts', allows: () => true },
]

export const nameOf = ({ displayName, email }: WorkspaceMember) => displayName?.trim() || email

export const isPending = (member: WorkspaceMember) => member.isActive && !member.joinedAt

export const isExpired = (member: WorkspaceMember) =>
  isPending(member) && Date.parse(member.inviteExpiresAt ?? '') < Date.now()

/** Somebody from Plovin support, who was given access for a limited time. */
export const isPlovinSupport = (member: WorkspaceMember) => member.kind === 'maintenance'

const timeOf = (time: string | null) => Date.parse(time ?? '') || 0

/** For sorting: first the members who have joined, then those who are invited, each group with its oldest first. */
export function byJoined(one: WorkspaceMember, other: WorkspaceMember): number {
  if (Boolean(one.joinedAt) !== Boolean(other.joinedAt)) return one.joinedAt ? -1 : 1
  return timeOf(one.joinedAt ?? one.invitedAt) - timeOf(other.joinedAt ?? other.invitedAt)
}

const MONTH = new Intl.DateTimeFormat('en-US', { month: 'short', year: 'numeric' })

/** "Mar 2026" */
export const monthYear = (time: string | null) =>
  Number.isNaN(Date.parse(time ?? '')) ? '—' : MONTH.format(Date.parse(time!))

const DAY = 86_400_000

/** When an invite expires: "in 5 days", "already" or "never". */
export function relativeExpiry(time: string | null) {
  if (!time) return 'never'
  const days = Math.ceil((Date.parse(time) - Date.now()) / DAY)
  return days > 0 ? `in ${days} ${days === 1 ? 'day' : 'days'}` : 'already'
}

export function statusOf(member: WorkspaceMember): { tone: StatusDotProps['tone']; words: string } {
  if (!member.isActive) return { tone: 'neutral', words: 'Deactivated' }
  if (isPlovinSupport(member)) return { tone: 'accent', words: `Until ${formatWhen(member.expiresAt)}` }
  if (isExpired(member)) return { tone: 'danger', words: 'Invite expired' }
  if (isPending(member)) return { tone: 'warning', words: 'Invite pending' }
  return { tone: 'success', words: 'Active' }
}
