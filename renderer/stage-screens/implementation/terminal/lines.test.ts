import { expect, test } from 'vitest'
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import { goneFrom, toneOf } from './lines'

test.each([
  ['tool', '● Read a.ts', 'text'],
  ['add', '  + ✗', 'success'],
  ['ok', '  ✓ 6 tests passed', 'success'],
  ['err', '  ✗ 2 tests failed', 'error'],
  ['text', '  ✗ It can’t be done.', 'error'],
  ['info', '✓ VASK-24 done', 'success'],
  ['info', 'Committed 8c1d2e4 ✓', 'text'],
] as const)('a line of kind %s, “%s”, is drawn as %s', (kind, text, tone) =>
  expect(toneOf({ kind, text })).toBe(tone),
)

const lines = (texts: string): TrackerLine[] => texts.split(' ').map(text => ({ kind: 'tool', text }))

test.each([
  ['a b c', 'a b c d', 0],
  ['a b c d', 'c d e f', 2],
  ['a b c', 'b c+1 d', 1],
  ['a a b c', 'a b c d', 1],
])('of %s, %s has lost the first %d', (before, now, gone) =>
  expect(goneFrom(lines(before), lines(now))).toBe(gone),
)
