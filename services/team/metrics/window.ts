// Turns a period of the metrics, such as the last 7 days, into times. It consists of whole hours or days by this
// computer's clock, except for the last, which isn't over yet.

import type { MetricsPeriod } from '../../../main/pipeline/records'

/** ISO texts, which sort like the times that they stand for. The span ends just before `to`. */
export interface Span {
  from: string
  to: string
}
export interface Window extends Span {
  /** The span right before the window, of the same length, for comparison. */
  previous: Span
  /** The hours or days of the window, one by one. */
  buckets: Span[]
}

/** How many hours or days a period has. */
const BUCKETS: Record<MetricsPeriod, number> = { '24h': 24, '7d': 7, '14d': 14, '30d': 30 }

export function windowOf(period: MetricsPeriod, now: Date): Window {
  const count = BUCKETS[period]
  const starts = Array.from({ length: count }, (_, index) => {
    const bucketsAgo = count - 1 - index
    const start = new Date(now)
    if (period === '24h') {
      start.setMinutes(0, 0, 0)
      start.setTime(start.getTime() - bucketsAgo * 3_600_000)
    } else {
      // Days are counted by the calendar, since one can have 23 or 25 hours.
      start.setHours(0, 0, 0, 0)
      start.setDate(start.getDate() - bucketsAgo)
    }
    return start.toISOString()
  })

  const to = now.toISOString()
  const buckets = starts.map((from, index) => ({ from, to: starts[index + 1] ?? to }))
  const from = starts[0] ?? to
  const lengthMs = now.getTime() - Date.parse(from)
  return {
    from,
    to,
    previous: { from: new Date(Date.parse(from) - lengthMs).toISOString(), to: from },
    buckets,
  }
}
