// How long a run has been worked on. It may wait for people for days before its next round: that is nobody's work.

import type { Stage07Memory } from './memory'
import type { Stage07Event } from './records'

/** These events may stand in the log long after a round. */
const AFTERWARDS: readonly Stage07Event['type'][] = ['dismissed', 'canceled', 'artifact']

/** When the run would have begun if its rounds had followed on each other without a break. */
export function workedSince({ events }: Pick<Stage07Memory, 'events'>): string | null {
  let begun: number | null = null
  let last = 0
  let before = 0
  for (const { type, ts } of events) {
    const at = Date.parse(ts)
    if (AFTERWARDS.includes(type) || Number.isNaN(at)) continue
    if (type === 'round' && begun !== null) {
      before += last - begun
      begun = at
    }
    begun ??= at
    last = at
  }
  return begun === null ? null : new Date(begun - before).toISOString()
}
