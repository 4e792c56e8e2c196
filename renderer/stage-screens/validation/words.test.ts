/*
 * Checks how the state of the validation turns into order, permission and wording. Ready-made
 * states from `for-tests` go straight into the functions of `words`, the header and the rail, so
 * nothing is rendered and no bridge is needed. Expected texts are compared in full, so a change of
 * wording has to be made here too.
 */
import { expect, test } from 'vitest'
import type { Stage09View } from '../../../main/stages/validation/records'
import {
  approved,
  canceled,
  failed,
  fixing,
  interrupted,
  overtaken,
  ready,
  review,
  running,
  scenarioOf,
  waivedReady,
} from './for-tests'
import { figuresOf, gateOf } from './header'
import { tracesLine } from './rail/rail'
import { byFeature, canStart09, ignoredCount } from './words'

test('what needs a look stands first within its feature', () => {
  // Keys fall while the index rises: 'passed' gets S-06 and the last 'failed' S-01. The input thus
  // runs against the order of keys, and S-01 can't come before S-04 just by keeping its place.
  const scenarios = (['passed', 'queued', 'failed', 'running', 'flaky', 'failed'] as const).map(
    (status, index) => scenarioOf(`S-0${6 - index}`, { status, feature: index === 1 ? 'Rota' : 'Calls' }),
  )
  // In Calls the ranks run failed (S-01, S-04), flaky (S-02), running (S-03), passed (S-06). Calls
  // leads because its first scenario comes before Rota's.
  expect(byFeature(scenarios).map(([feature, own]) => [feature, own.map(({ key }) => key)])).toEqual([
    ['Calls', ['S-01', 'S-04', 'S-02', 'S-03', 'S-06']],
    ['Rota', ['S-05']],
  ])
})

// An approved validation may run again only if it is outdated, stale or carried, which tells
// `approved` from `overtaken`.
test.each<[string, Stage09View, boolean]>([
  ['runs', running, false],
  ['is being mended', fixing, false],
  ['is approved', approved, false],
  ['is approved for another version', overtaken, true],
  ['didn’t finish', failed, true],
  ['was cut off', interrupted, true],
  ['was canceled', canceled, true],
])('whether a validation that %s may run again', (_, state, may) => expect(canStart09(state)).toBe(may))

test('a run that was cut off or canceled says so, and waits to go on', () => {
  expect(gateOf(interrupted, null, true).title).toBe('The validation was interrupted')
  expect(gateOf(canceled, null, true).title).toBe('The validation was canceled')
})

// Both figures name 1 ignored, yet the count is 1 and not 2, since a requirement ignored through
// its scenarios adds no note.
test('what is ignored is counted once, and no longer alarms', () => {
  expect(ignoredCount(waivedReady)).toBe(1)
  expect(gateOf(waivedReady, null, true).description).toBe(
    'Every PRODUCT.md requirement is verified or ignored (1): the approval keeps each note. Approving completes the pipeline.',
  )
  expect(figuresOf(waivedReady).slice(2)).toEqual([
    [1, 'failed · 1 ignored', null],
    ['5/6', 'requirements verified · 1 ignored', 'accent'],
  ])
  expect(figuresOf(review)[2]).toEqual([1, 'failed', 'danger'])
  // Without requirements there is a dash instead of "0/0".
  expect(figuresOf({ ...ready, requirements: [] })[3]).toEqual(['—', 'requirements verified', null])
})

test.each([
  [0, { failed: 0, flaky: 0 }, 'None: no scenario failed'],
  [0, { failed: 2, flaky: 0 }, 'None: no scenario was tried twice'],
  [1, { failed: 1, flaky: 1 }, '1 Playwright trace (flaky scenario)'],
  [2, { failed: 2, flaky: 0 }, '2 Playwright traces (failed scenarios)'],
])('%i traces with %o', (traces, counts, line) =>
  expect(tracesLine(traces, { passed: 5, total: 9, ...counts })).toBe(line),
)
