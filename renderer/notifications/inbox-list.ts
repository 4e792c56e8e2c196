/** Filters the notifications of the inbox, and groups them by day. */
import type { InboxItem } from '../../main/team/records'
import { compactRelativeTime, daysBetween } from '../ui/format'

/**
 * `as const` keeps the ids as literal types. `InboxFilter` is made from them, so a filter added
 * here without a test in `PASSES` doesn't compile.
 */
export const INBOX_FILTERS = [
  { id: 'all', label: 'All' },
  { id: 'unread', label: 'Unread' },
  { id: 'waiting', label: 'Waiting on you' },
  { id: 'agents', label: 'Agents' },
  { id: 'tools', label: 'Tools' },
] as const

export type InboxFilter = (typeof INBOX_FILTERS)[number]['id']

const PASSES: Record<InboxFilter, (item: InboxItem) => boolean> = {
  all: () => true,
  unread: ({ read }) => !read,
  waiting: ({ kind }) => kind === 'waiting_on_you',
  agents: ({ kind }) => kind === 'agent',
  tools: ({ kind }) => kind === 'tool',
}

/**
 * The three texts are joined by spaces, so a query may run from the end of the title into the
 * body. An empty query is part of any text and leaves the decision to the filter.
 */
export function inboxMatches(item: InboxItem, filter: InboxFilter, query: string): boolean {
  const { title, body, meta } = item
  const text = [title, body, meta].join(' ').toLowerCase()
  return PASSES[filter](item) && text.includes(query.trim().toLowerCase())
}

/** How many notifications each filter has. The search doesn't change these counts. */
export const inboxCounts = (items: readonly InboxItem[]) =>
  Object.fromEntries(INBOX_FILTERS.map(({ id }) => [id, items.filter(PASSES[id]).length])) as Record<
    InboxFilter,
    number
  >

const GROUPS = ['TODAY', 'YESTERDAY', 'LAST WEEK', 'OLDER'] as const

export function inboxGroupOf(createdAt: string, now: number): (typeof GROUPS)[number] {
  const days = daysBetween(Date.parse(createdAt), now)
  // Zero and less, so that a time slightly ahead of this clock still counts as today.
  if (days <= 0) return 'TODAY'
  if (days === 1) return 'YESTERDAY'
  // 2 to 6 days give “LAST WEEK”, 7 already “OLDER”.
  return days < 7 ? 'LAST WEEK' : 'OLDER'
}

/**
 * The groups come in the order of `GROUPS`, the items within them keep theirs, and empty groups
 * are left out.
 */
export const groupInbox = (items: readonly InboxItem[], now: number) =>
  GROUPS.map(label => ({
    label,
    items: items.filter(item => inboxGroupOf(item.createdAt, now) === label),
  })).filter(group => group.items.length > 0)

export function liveUpdatedLabel(updatedAt: number, now: number): string {
  // Rounded, so 1,499 ms is still “just now” and 1,500 ms is “2s ago”. A time in the future counts
  // as 0.
  const seconds = Math.max(0, Math.round((now - updatedAt) / 1000))
  if (seconds < 2) return 'Live · updated just now'
  if (seconds < 60) return `Live · updated ${seconds}s ago`
  return `Live · updated ${compactRelativeTime(new Date(updatedAt).toISOString(), now)} ago`
}
