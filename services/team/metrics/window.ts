// The span of time that a period stands for: whole hours or days of this computer's clock, the last of them still
// running.

import type { MetricsPeriod } from '../../../main/pipeline/records'

/** ISO texts, like the times that are compared with them. `to` is not part of it. */
export interface Span {
  from: string
  to: string
}
export interface Window extends Span {
  /** As long as the window, right before it. */
  previous: Span
  /** Each hour or day. */
  buckets: Span[]
}

const BUCKETS: Record<MetricsPeriod, number> = { '24h': 24, '7d': 7, '14d': 14, '30d': 30 }

export function windowOf(period: MetricsPeriod, now: Date): Window {
  const count = BUCKETS[period]
  const starts = Array.from({ length: count }, (_, place) => {
    const start = new Date(now)
    if (period === '24h') {
      start.setMinutes(0, 0, 0)
      start.setTime(start.getTime() - (count - 1 - place) * 3_600_000)
    } else {
      // By the calendar: a day can have 23 or 25 hours.
      start.setHours(0, 0, 0, 0)
      start.setDate(start.getDate() - (count - 1 - place))
    }
    return start.toISOString()
  })
  const to = now.toISOString()
  const buckets = starts.map((from, place) => ({ from, to: starts[place + 1] ?? to }))
  const from = starts[0] ?? to
  const length = now.getTime() - Date.parse(from)
  return {
    from,
    to,
    previous: { from: new Date(Date.parse(from) - length).toISOString(), to: from },
    buckets,
  }
}
