/*
 * Pins down how changes, shares and hours are worded, and at which values their judgement turns.
 * Changes are given as a figure with its previous value, a kind and the direction that is good.
 */
import { expect, test } from 'vitest'
import { delta, formatHours, formatPct, rateTone, savedTone } from './figures'

// Only percentages need a previous value other than 0: 12 tasks after none give null, while 1,203
// interventions after none give "+1,203". The tone compares the direction with the good one, so a
// duration that rises by 65 seconds is "+1m 05s" and bad. No change is written with a plus but
// judged neutral.
test.each<[string, Parameters<typeof delta>, ReturnType<typeof delta>]>([
  ['more tasks', [{ value: 9, previous: 8 }, 'percent', 'up'], { text: '+12.5%', up: true, tone: 'good' }],
  ['fewer tasks', [{ value: 6, previous: 8 }, 'percent', 'up'], { text: '-25.0%', up: false, tone: 'bad' }],
  ['tasks after none', [{ value: 12, previous: 0 }, 'percent', 'up'], null],
  ['nothing before', [{ value: 12, previous: null }, 'count', 'down'], null],
  ['nothing now', [{ value: null, previous: 12 }, 'duration', 'down'], null],
  [
    'a better rate',
    [{ value: 0.9, previous: 0.8 }, 'points', 'up'],
    { text: '+10.0 pts', up: true, tone: 'good' },
  ],
  [
    'a worse rate',
    [{ value: 0.77, previous: 0.8 }, 'points', 'up'],
    { text: '-3.0 pts', up: false, tone: 'bad' },
  ],
  [
    'slower',
    [{ value: 125_000, previous: 60_000 }, 'duration', 'down'],
    { text: '+1m 05s', up: true, tone: 'bad' },
  ],
  [
    'faster',
    [{ value: 60_000, previous: 90_000 }, 'duration', 'down'],
    { text: '-30s', up: false, tone: 'good' },
  ],
  [
    'more tokens',
    [{ value: 3000, previous: 1500 }, 'percent', null],
    { text: '+100.0%', up: true, tone: 'neutral' },
  ],
  [
    'help where none was',
    [{ value: 1203, previous: 0 }, 'count', 'down'],
    { text: '+1,203', up: true, tone: 'bad' },
  ],
  ['no change', [{ value: 3, previous: 3 }, 'count', 'down'], { text: '+0', up: true, tone: 'neutral' }],
])('%s', (_, asked, told) => expect(delta(...asked)).toEqual(told))

test('shares and hours are rounded, and judged as they are', () => {
  // -0.001 would round to "-0%" with toFixed alone.
  expect([
    formatPct(0.925),
    formatPct(0.925, 1),
    formatPct(-0.25),
    formatPct(-0.001),
    formatPct(null),
  ]).toEqual(['93%', '92.5%', '-25%', '0%', '—'])
  expect([formatHours(7.5), formatHours(0), formatHours(null)]).toEqual(['7.5 h', '0.0 h', '—'])
  // 0.8499 is printed as "85%" and still only gets a warning, as the thresholds look at the share
  // before rounding. Each threshold belongs to the better side.
  expect([0.85, 0.8499, 0.75, 0.7499, null].map(rateTone)).toEqual(['good', 'warn', 'warn', 'bad', 'neutral'])
  // Taking exactly as long as estimated is a warning, and only a longer time is bad.
  expect([0.75, 0.7499, 0, -0.01, null].map(savedTone)).toEqual(['good', 'warn', 'warn', 'bad', 'neutral'])
})
