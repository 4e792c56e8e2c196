// How often the projects are listed while nobody looks at them.

import type { ProjectCard } from '../../session/records'

export const WATCH_FIRST_MS = 5000
const WATCH_ACTIVE_MS = 20_000
export const WATCH_REVIEW_MS = 60_000
export const WATCH_IDLE_MS = 300_000

/** `isShared`: others may begin and finish a stage at any time, and that is to be told while it is news. */
export function watchDelay(cards: readonly ProjectCard[] | null, isShared = false): number {
  if (isShared) return WATCH_ACTIVE_MS
  const statuses = new Set(cards?.flatMap(({ stageStatuses }) => stageStatuses))
  if (statuses.has('running') || statuses.has('queued')) return WATCH_ACTIVE_MS
  return statuses.has('needs_review') ? WATCH_REVIEW_MS : WATCH_IDLE_MS
}
