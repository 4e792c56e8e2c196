/*
 * Tests the short texts that are derived from a check’s findings and summary, and from the phase
 * of a run.
 */
import { expect, test } from 'vitest'
import { checkOf, findingOf } from './for-tests'
import { gateNote } from './header'
import { detailOf } from './words'

const found = (rule: string | null, title: string) => [findingOf(title, { rule })]

test.each([
  [found('no-var', 'Unexpected var.'), null, '1 finding'],
  [found('plovin.setup.docker', 'Docker isn’t running.'), null, 'Docker isn’t running'],
  [found('llm.error', 'The LLM review didn’t finish: Nobody is in. Sign in.'), null, 'Nobody is in'],
  [
    [],
    'Lint couldn’t finish: Couldn’t save the findings: No answer.',
    'Couldn’t save the findings: No answer',
  ],
])('the line under a check that has failed tells why in a few words', (findings, summary, text) => {
  // In the last row only the first “couldn’t finish: ” is cut, so the inner colon stays. `no-var`
  // doesn’t stand for a missing result: the usual line shows, still in the danger tone.
  expect(detailOf(checkOf('lint', { status: 'failed', findings, summary }))).toEqual({ text, tone: 'danger' })
})

test('nothing is said to run that was cut off', () => {
  const gateReasons = ['Checks are still running.']
  expect(gateNote({ phase: 'running', gateReasons }, null, true)).toBe('Checks are still running.')
  expect(gateNote({ phase: 'interrupted', gateReasons }, null, true)).toBe(
    'The run was cut off: resume it first.',
  )
})
