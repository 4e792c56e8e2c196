/** How members are searched, sorted and mentioned, and what their presence is called. */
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

/** The members that match the search. With `projectId`, only those who work on that project. */
export function filterMembers(
  members: readonly TeamMember[],
  query: string,
  projectId?: string | null,
): TeamMember[] {
  const searchText = query.trim().toLowerCase()
  return members.filter(member => {
    const { displayName, email, work } = member
    if (projectId && work?.projectId !== projectId) return false
    const shownTexts = [
      displayName,
      email,
      work?.projectName,
      work?.stageName,
      work?.activity,
      roleLabel(member),
    ]
    return shownTexts.some(text => text?.toLowerCase().includes(searchText))
  })
}

/**
 * What is typed after the "@" before the caret, as "in" for "Hello @in". Null if no mention is being typed: the "@" of
 * an e-mail address begins none.
 */
export const mentionQuery = (text: string, caret: number): string | null =>
  /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret))?.[1] ?? null
