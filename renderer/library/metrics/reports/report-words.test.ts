/*
 * Checks how a report's range, summary and schedule become one line of text.
 */
import { expect, test } from 'vitest'
import type { MetricsReport } from '../../../../main/pipeline/records'
import { reportMeta } from './report-words'

/**
 * Takes months from 1 and gives local midnight, because `reportMeta` reads local dates.
 */
const day = (month: number, date: number) => new Date(2026, month - 1, date).toISOString()

// The end is exclusive: March 3 to 10 reads "Mar 3 – Mar 9".
test.each<[string, string, Partial<MetricsReport>, string]>([
  [day(3, 1), day(4, 1), {}, 'March 2026'],
  [day(3, 3), day(3, 10), {}, 'Mar 3 – Mar 9'],
  [day(3, 1), day(3, 31), {}, 'Mar 1 – Mar 30'],
  [day(3, 1), day(5, 1), {}, 'Mar 1 – Apr 30'],
  [day(3, 2), day(3, 9), { schedule: 'weekly' }, 'Mar 2 – Mar 8 · scheduled, Mondays'],
  [day(3, 1), day(4, 1), { schedule: 'monthly', summary: '3 agents' }, '3 agents · scheduled, monthly'],
])('from %s to %s', (from, to, more, told) =>
  expect(reportMeta({ from, to, summary: null, schedule: null, ...more })).toBe(told),
)
