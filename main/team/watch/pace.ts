// Decides how often the projects are listed while no screen asks for them.

import type { ProjectCard } from '../../session/records'

/** From the start, or from a change of the session, to the first list. */
export const WATCH_FIRST_MS = 5000
const WATCH_ACTIVE_MS = 20_000
export const WATCH_REVIEW_MS = 60_000
export const WATCH_IDLE_MS = 300_000

/**
 * `cards` are the projects of the last list. Null: there was none. `isShared`: the workspace has other members. They may begin or finish a
 * stage at any time, and the user should hear of it soon.
 */
export function watchDelay(cards: readonly ProjectCard[] | null, isShared = false): number {
  if (isShared) return WATCH_ACTIVE_MS
  const statuses = new Set(cards?.flatMap(({ stageStatuses }) => stageStatuses))
  if (statuses.has('running') || statuses.has('queued')) return WATCH_ACTIVE_MS
  return statuses.has('needs_review') ? WATCH_REVIEW_MS : WATCH_IDLE_MS
}
