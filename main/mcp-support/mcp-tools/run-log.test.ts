/*
 * Pins down what newestThatFit keeps: a line of 40,004 characters is dropped whole when a short
 * one follows, but as the last line it only loses its beginning.
 */
import { expect, test } from 'vitest'
import { newestThatFit } from './run-log'

test('of a long log the newest lines are told, and of a last line that is too long its end', () => {
  const line = (text: string) => ({ at: '2026-03-04T10:00:00.000Z', by: 'assistant', text })
  const long = line(`${'x'.repeat(40_000)} end`)
  const done = line('Done.')
  expect(newestThatFit([long, done])).toEqual([done])
  expect(newestThatFit([done, long])).toEqual([line(expect.stringMatching(/^…x{10000,} end$/))])
  expect(newestThatFit([])).toEqual([])
})
