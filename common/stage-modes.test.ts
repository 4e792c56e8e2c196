/*
 * Checks how a mode is written into a stage's id and read back, within what the stage's kind
 * allows.
 */
import { expect, test } from 'vitest'
import { idWithMode, modeOf, validMode } from './stage-modes'

// "--slow" names no mode, so it stays. "--single_page" takes 13 of 64 characters, which leaves 51.
test.each([
  ['stg_1--quick', 'landing', 'stg_1--landing'],
  ['stg_1--quick', null, 'stg_1'],
  ['stg_1--slow', null, 'stg_1--slow'],
  ['x'.repeat(70), 'single_page', `${'x'.repeat(51)}--single_page`],
] as const)('%s with the mode %s is %s', (id, mode, expected) => expect(idWithMode(id, mode)).toBe(expected))

test('a stage has only modes of its kind', () => {
  expect(validMode('screen_flow', 'import')).toBe('import')
  expect(validMode('features', 'landing')).toBeNull()
  // With `mode` null, the id's ending decides.
  expect(modeOf({ id: 'stg_1--brand_kit', kind: 'visual_identity', mode: null })).toBe('brand_kit')
  expect(modeOf({ id: 'stg_1--brand_kit', kind: 'premise', mode: null })).toBeNull()
  // An id of one's own choice says nothing.
  expect(modeOf({ id: 'landing', kind: 'premise' })).toBeNull()
})
