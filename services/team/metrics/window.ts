// The span of time that a period stands for: whole hours or days of this computer's clock, the last of them still
// running.

import type { MetricsPeriod } from '../../../main/pipeline/records'

export interface Span {
  from: Date
  to: Date
}
export interface Window extends Span {
  /** As long as the window, right before it. */
  previous: Span
  /** Where each hour or day begins. */
  buckets: Date[]
}

const BUCKETS: Record<MetricsPeriod, number> = { '24h': 24, '7d': 7, '14d': 14, '30d': 30 }

export function windowOf(period: MetricsPeriod, now: Date): Window {
  const count = BUCKETS[period]
  const buckets = Array.from({ length: count }, (_, place) => {
    const start = new Date(now)
    if (period === '24h') {
      start.setMinutes(0, 0, 0)
      start.setTime(start.getTime() - (count - 1 - place) * 3_600_000)
    } else {
      // By the calendar: a day can have 23 or 25 hours.
      start.setHours(0, 0, 0, 0)
      start.setDate(start.getDate() - (count - 1 - place))
    }
    return start
  })
  const from = buckets[0] ?? now
  const length = now.getTime() - from.getTime()
  return { from, to: now, previous: { from: new Date(from.getTime() - length), to: from }, buckets }
}
