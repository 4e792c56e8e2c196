/*
 * Checks which texts count as a time limit, and that an untouched form saves nothing while a run
 * made from it is given a value for each setting.
 */
import { expect, test } from 'vitest'
import { formOf, minutesOf, runOverrides, savedOverrides, timeoutError } from './form'

test.each<[string, number | null]>([
  [' 5 ', 5],
  ['0360', 360],
  ...['', '4', '361', '6e1', '60.5', '+60', '6 0', '٦٠'].map(text => [text, null] as [string, null]),
])('“%s” as a time limit', (text, minutes) => {
  expect(minutesOf(text)).toBe(minutes)
  // Empty text gives no minutes and yet is no error: it stands for the app's own limit.
  expect(timeoutError(text) === null).toBe(minutes !== null || text === '')
})

test('a project saves what it sets, and a run is told everything', () => {
  const blank = formOf({})
  expect(savedOverrides(blank)).toEqual({})
  expect(runOverrides(blank, 90)).toEqual({ timeoutMinutes: 90, llmReview: 'balanced', llmReviewRounds: 3 })
  const own = { timeoutMinutes: 45, llmReview: 'strict', llmReviewRounds: 2 } as const
  expect(savedOverrides(formOf(own))).toEqual(own)
  expect(runOverrides(formOf(own), 90)).toEqual(own)
})
