/*
 * Checks that `reuse` keeps the last view's objects where nothing changed, and that the result
 * still equals the new view.
 */
import { expect, test } from 'vitest'
import { reuse } from './reuse'

test('only what a new view changes is new', () => {
  const last = { phase: { name: 'Alarm', checks: null }, tasks: [{ id: 1 }, { id: 2 }], lines: ['a', 'b'] }
  const next = { phase: { name: 'Alarm', checks: null }, tasks: [{ id: 1 }, { id: 3 }], lines: ['a'] }
  const shown = reuse(last, next)
  expect(shown).toEqual(next)
  expect(shown.phase).toBe(last.phase)
  expect(shown.tasks[0]).toBe(last.tasks[0])
  expect(reuse(last, structuredClone(last))).toBe(last)
})

// `toStrictEqual` matters here: `toEqual` would take a missing field and an undefined one for the
// same.
test.each([
  [{ a: 1 }, { a: 1, b: undefined }],
  [
    { a: 1, b: undefined },
    { a: 1, c: undefined },
  ],
  [{ 0: 'a' }, ['a']],
  [{ a: {} }, { a: null }],
  [null, { a: 1 }],
])('%j becomes %j', (last, next) => expect(reuse(last, next)).toStrictEqual(next))
