/*
 * Feeds sentences as cards and checks once stored them to the functions that turn them into facts,
 * and compares what comes out.
 */
import { expect, test } from 'vitest'
import type { WaitsFor } from '../../../common/waits-for'
import { isCanceledInWords, isSupersededInWords, waitsForInWords } from './words-before-018'

// The first pattern that fits decides. The figma sentence also contains “Integrations”, but
// “Connect ” at its start is tried earlier and gives connections. A sentence that fits no pattern,
// such as “Red or blue?”, falls through to person.
test.each<[string | null, WaitsFor]>([
  ['Waiting on a human to review and approve.', 'stage'],
  ['The stage failed — a human needs to look.', 'stage'],
  ['The work stands still — a human needs to look.', 'stage'],
  ['Open the stage to start it.', 'stage'],
  [null, 'stage'],
  ['Somebody stopped this stage. Assign it again to go on.', 'assignment'],
  ['Connect figma in Integrations.', 'connections'],
  ['GitHub is unreachable. Test its connection in Integrations, then start the stage again.', 'repair'],
  ['Red or blue?', 'person'],
])('“%s” waited for: %s', (reason, waitsFor) => expect(waitsForInWords(reason)).toBe(waitsFor))

test('checks that were stopped, and findings that a newer run has closed', () => {
  expect(isCanceledInWords({ status: 'failed', summary: 'Canceled' })).toBe(true)
  expect(isCanceledInWords({ status: 'failed', summary: '3 findings' })).toBe(false)
  expect(['Superseded by run #4.', 'A false alarm', null].map(isSupersededInWords)).toEqual([
    true,
    false,
    false,
  ])
})
