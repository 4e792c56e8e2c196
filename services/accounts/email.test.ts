/*
 * Checks which texts `Email` accepts, and that it gives them back trimmed and in lower case.
 */
import { expect, test } from 'vitest'
import { Email } from './email'

test.each([
  [' Ines.Halden@Example.com ', 'ines.halden@example.com'],
  ['ines@example', null],
  ['ines@@example.com', null],
  ['ines@example.com, otto@example.com', null],
  ['ines@example.com\nBcc: otto@example.com', null],
])('%j is stored as %j', (given, stored) => expect(Email.safeParse(given).data ?? null).toBe(stored))

test('a long text is no address, and keeps nobody waiting', () => {
  const began = performance.now()
  // These 200,003 characters exceed the limit of 254, which aborts before the pattern is tried.
  expect(Email.safeParse(`a@${'a.'.repeat(100_000)}@`).success).toBe(false)
  expect(performance.now() - began).toBeLessThan(2000)
})
