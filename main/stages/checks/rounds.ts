// How long a run has been worked on. Between two rounds it may wait for people for days: that doesn't count.

import type { Stage07Memory } from './memory'
import type { Stage07Event } from './records'

/** These events may be logged long after a round has ended, so they don't prolong it. */
const AFTERWARDS: readonly Stage07Event['type'][] = ['dismissed', 'canceled', 'artifact']

/** When the run would have begun if its rounds had followed each other without a break. Null: nothing has been done yet. */
export function workedSince({ events }: Pick<Stage07Memory, 'events'>): string | null {
  let roundStart: number | null = null
  let lastEventAt = 0
  let earlierRoundsMs = 0
  // A round ends with a document of its results. What is written later, as after a dismissal, is no part of it.
  let isDocumentDue = false
  for (const { type, ts } of events) {
    const eventAt = Date.parse(ts)
    if (Number.isNaN(eventAt)) continue
    if (AFTERWARDS.includes(type)) {
      if (type === 'artifact' && isDocumentDue) lastEventAt = eventAt
      isDocumentDue = false
      continue
    }
    isDocumentDue = true
    if (type === 'round' && roundStart !== null) {
      earlierRoundsMs += lastEventAt - roundStart
      roundStart = eventAt
    }
    roundStart ??= eventAt
    lastEventAt = eventAt
  }
  return roundStart === null ? null : new Date(roundStart - earlierRoundsMs).toISOString()
}
