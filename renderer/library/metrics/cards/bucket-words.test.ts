/*
 * Checks that bar labels and tooltips follow the time zone in which the runs were counted, not
 * that of the computer, and that a crowded chart labels every second bar. One instant near
 * midnight UTC is worded in several zones, where it falls on different days.
 */
import { expect, test } from 'vitest'
import { bucketWords, isLabelled, safeZone } from './bucket-words'

// 23:30 UTC on Thursday is 08:30 on Friday in Tokyo, 00:30 on Friday in Paris and still Thursday
// in New York. The unknown zone falls back to the computer's own, so its day is matched only
// loosely.
test('hours and days are called as where they were counted', () => {
  const start = '2026-03-05T23:30:00Z'
  // Which blanks and commas there are differs from one version of Node.js to the next.
  const words = (...asked: Parameters<typeof bucketWords>) => {
    const { label, title } = bucketWords(...asked)
    return [label(start), title(start).replaceAll(/[,\s]+/g, ' ')]
  }
  expect(words('24h', 'Asia/Tokyo')).toEqual(['08', 'Fri 08:30'])
  expect(words('24h', 'Europe/Paris')).toEqual(['00', 'Fri 00:30'])
  expect(words('14d', 'Asia/Tokyo')).toEqual(['6', 'Fri Mar 6'])
  expect(words('14d', 'America/New_York')).toEqual(['5', 'Thu Mar 5'])
  expect(safeZone('Mars/Olympus')).toBeUndefined()
  expect(words('7d', 'Mars/Olympus')[1]).toMatch(/^\w+ Mar \d$/)
})

// Up to 16 bars all have a label. Above that, the index must be as even or odd as the count, so 24
// bars end with label 22 and 31 with label 29, each one short of the last bar.
test.each([
  [14, [0, 1, 2], 13],
  [24, [0, 2, 4], 22],
  [31, [1, 3, 5], 29],
])('of %i buckets, these have a label', (count, first, last) => {
  const labelled = Array.from({ length: count }, (_, index) => index).filter(index =>
    isLabelled(index, count),
  )
  expect([labelled.slice(0, 3), labelled.at(-1)]).toEqual([first, last])
})
