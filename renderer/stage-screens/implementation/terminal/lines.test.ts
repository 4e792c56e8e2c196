/*
 * Checks that a line’s kind sets its color, and that a leading ✓ or ✗ overrides only the kinds
 * `text` and `info`.
 */
import { expect, test } from 'vitest'
import { toneOf } from './lines'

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
