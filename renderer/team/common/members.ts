/** The words for members and for what they work on, and the order in which they are listed. */
import type { PresenceStatus, TeamMember } from '../../../main/team/records'
import { roleLabel } from '../../ui/format'
import type { StatusDotProps } from '../../ui/kit/display/pills'

export const PRESENCE: Readonly<Record<PresenceStatus, { label: string; tone: StatusDotProps['tone'] }>> = {
  active: { label: 'Active', tone: 'success' },
  idle: { label: 'Idle', tone: 'warning' },
  offline: { label: 'Offline', tone: 'neutral' },
}

export type MemberSort = 'name' | 'activity'

export function sortMembers(members: readonly TeamMember[], sort: MemberSort): TeamMember[] {
  const byName = members.toSorted((a, b) => a.displayName.localeCompare(b.displayName))
  if (sort === 'name') return byName
  const lastSeen = ({ lastActivityAt }: TeamMember) => Date.parse(lastActivityAt ?? '') || 0
  return byName.sort((a, b) => lastSeen(b) - lastSeen(a))
}

/** Those who are on the project, when one is given, and of whom something that is shown contains the query. */
export function filterMembers(
  members: readonly TeamMember[],
  query: string,
  projectId?: string | null,
): TeamMember[] {
  const wanted = query.trim().toLowerCase()
  return members.filter(member => {
    const { displayName, email, work } = member
    if (projectId && work?.projectId !== projectId) return false
    const shown = [displayName, email, work?.projectName, work?.stageName, work?.activity, roleLabel(member)]
    return shown.some(text => text?.toLowerCase().includes(wanted))
  })
}

/** The name that is being typed after an "@"; null when there is none before the caret. A mail address is no mention. */
export const mentionQuery = (text: string, caret: number): string | null =>
  /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret))?.[1] ?? null
