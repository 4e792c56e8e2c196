/*
 * Checks the rules behind the build plan screen as plain functions, without drawing anything:
 * moves of features, labels and tallies, the conditions of an approval, and the phase form. The
 * shared `phases` hold a, b and c in the first, d in the second and nothing in the third, so that
 * moves within, between and into empty phases can be told apart.
 */
import { expect, test } from 'vitest'
import { APPROVED, artifactOf, runOf, stageOf } from '../for-tests'
import { whyNotApprovable } from './actions'
import { changedFields, formOf, problemOf } from './dialogs/phase-form'
import { phasesOf, planned, planOf, scopeFeature, view05 } from './for-tests'
import { gateOf } from './gate'
import { featureTally, inputsOf, labeledWeeks, moveDecision, placeByKey, weekRange } from './plan'

const [first, second, third] = phasesOf(
  { name: 'One', features: ['a', 'b', 'c'] },
  { name: 'Two', features: ['d'] },
  { name: 'Three' },
)
/**
 * Destructuring gives possibly undefined elements under the strict index check, hence the `!`;
 * three phases were passed in.
 */
const phases = [first!, second!, third!]

// A place counts positions while the feature is still in the list; the decision counts them once
// it has been taken out. Dropping a at 3 in its own phase thus gives 2, but moving up or into
// another phase needs no shift. For b, which is at index 1, places 1 and 2 both leave it where it
// is, so there is no decision.
test.each([
  ['over the end of its own phase', 'a', { phase: 1, index: 3 }, 2],
  ['before the last of its own phase', 'a', { phase: 1, index: 2 }, 1],
  ['up in its own phase', 'c', { phase: 1, index: 0 }, 0],
  ['onto its own upper half', 'b', { phase: 1, index: 1 }, null],
  ['onto its own lower half', 'b', { phase: 1, index: 2 }, null],
  ['into another phase', 'b', { phase: 2, index: 1 }, 1],
  ['from no phase into an empty one', 'z', { phase: 3, index: 0 }, 0],
])('a feature is dropped %s', (_, featureId, place, index) => {
  const decision = index === null ? null : { kind: 'move', featureId, phase: place.phase, index }
  expect(moveDecision(phases, featureId, place)).toEqual(decision)
})

// The last column is the final index, not the drop place. For a to go down to index 1 the place
// must be 2, since place 1 is its own lower half and moves nothing. c comes from index 2, but
// phase 2 has one feature, so it lands at index 1, the end.
test.each([
  ['a', 'ArrowUp', null],
  ['a', 'ArrowDown', { phase: 1, index: 1 }],
  ['c', 'ArrowDown', null],
  ['c', 'ArrowUp', { phase: 1, index: 1 }],
  ['c', 'ArrowRight', { phase: 2, index: 1 }],
  ['d', 'ArrowRight', { phase: 3, index: 0 }],
  ['a', 'ArrowLeft', null],
])('%s goes with %s to %o', (id, key, at) => {
  const place = placeByKey(phases, id, key)
  const decision = at && { kind: 'move', featureId: id, ...at }
  // Without a place there is nothing to decide, and null is compared with null.
  expect(place && moveDecision(phases, id, place)).toEqual(decision)
})

// Up to 16 weeks all are labeled; 17 weeks get each second label and 33 each fourth. A range
// includes its last week: start 2 with 3 weeks ends at 2 + 3 − 1 = 4.
test('weeks are named as long as there is room for them', () => {
  expect(labeledWeeks(16)).toHaveLength(16)
  expect(labeledWeeks(17)).toEqual([1, 3, 5, 7, 9, 11, 13, 15, 17])
  expect(labeledWeeks(33)).toEqual([1, 5, 9, 13, 17, 21, 25, 29, 33])
  expect(weekRange({ startWeek: 5, weeks: 1 })).toBe('Week 5')
  expect(weekRange({ startWeek: 2, weeks: 3 })).toBe('Weeks 2–4')
})

test('features are counted by what they matter, those without a phase not at all', () => {
  const features = ['Must', 'Could', 'Must', null, 'Must', 'Must'].map((priority, index) =>
    scopeFeature(`f${index}`, { priority }),
  )
  // f5 is a Must but has no phase, so it isn't counted. f3 has no priority and counts only in the
  // total: three Must and one Could make 4 of the 5. Must comes first although f1, the Could, is
  // listed first in the phase.
  const tally = featureTally({
    phases: phasesOf({ name: 'One', features: ['f1', 'f0', 'f2', 'f3', 'f4'] }),
    features,
  })
  expect(tally).toBe('5 (3\u00a0Must · 1\u00a0Could)')
  // None of a to d is among the given features, so no priorities are known and the bare total
  // remains.
  expect(featureTally({ phases, features })).toBe('4')
})

test('the plan names what it is made from', () => {
  expect(inputsOf(view05())).toEqual(['PRODUCT.md v2', 'DESIGN.md v1'])
  // Documents that don't exist are left out of the list.
  expect(inputsOf(view05({ product: null, design: null, spec: artifactOf('SPEC.md', 4) }))).toEqual([
    'SPEC.md v4',
  ])
})

test('a plan is approved when every feature has a phase and its run has ended well', () => {
  const lacking = (...unplanned: string[]) => planOf(phases, { unplanned })
  const good = { run: runOf(3, { status: 'needs_review' }), stage: stageOf(5, { status: 'needs_review' }) }
  const stopped = runOf(3, { status: 'canceled' })
  expect(whyNotApprovable({ ...good, plan: lacking() })).toBeNull()
  // A stopped run doesn't block the approval by itself, because the stage still has a plan in
  // review.
  expect(whyNotApprovable({ ...good, run: stopped, plan: lacking() })).toBeNull()
  expect(whyNotApprovable({ ...good, plan: lacking('x') })).toBe(
    'Put the feature that isn’t in any phase into one first',
  )
  expect(whyNotApprovable({ ...good, plan: lacking('x', 'y') })).toMatch('the 2 features')
  // When the stage has failed, that reason comes before the unplanned feature, which is also
  // present here.
  expect(
    whyNotApprovable({ run: stopped, stage: stageOf(5, { status: 'failed' }), plan: lacking('x') }),
  ).toBe('Run #3 didn’t finish. Try again, then approve.')
})

/**
 * What the gate needs besides the view; the cases below change only the next stage.
 */
const context = {
  next: stageOf(6),
  canApprove: true,
  agentName: 'Claude',
  approver: 'Ines Moreau',
  lacks: [],
}

test.each([
  ['before there is a plan', view05(), context, 'Claude splits the features into phases'],
  [
    'in review',
    planned({ plan: planOf(phases, { unplanned: ['x'] }) }),
    context,
    '1 feature still needs a phase.',
  ],
  ['before another stage', planned(), { ...context, next: stageOf(7) }, 'becomes the input for Testing.'],
  ['at the end', planned(), { ...context, next: null }, 'becomes the input for the stages that follow.'],
  [
    'approved',
    planned({ phase: 'approved', stage: stageOf(5, APPROVED) }),
    context,
    /^Approved by Ines Moreau on .* with 1 unconfirmed assumption\. Stage 06 — Implementation is unlocked\.$/,
  ],
  [
    'outdated',
    planned({ phase: 'approved', stage: stageOf(5, { ...APPROVED, stale: true }) }),
    context,
    'Regenerate with feedback to bring the plan up to date.',
  ],
])('the gate says what it waits for %s', (_, view, given, words) => {
  // A string only has to occur in the description, while the regular expression for the approved
  // plan covers it from start to end.
  expect(gateOf(view, given)?.description).toMatch(words)
})

test('of an edited phase only what is different is sent', () => {
  const phase = { ...first!, name: 'One', goal: 'Soon', exitCriteria: ['A', 'B'] }
  const form = formOf(phase)
  // Spaces around the text and blank lines don't count as changes, so this form equals the phase.
  // In the next case a blank goal becomes null, which clears it, and the weeks turn from text into
  // a number.
  expect(changedFields({ ...form, name: ' One ', exitCriteria: '  A\n\n B ' }, phase)).toEqual({})
  expect(changedFields({ ...form, goal: ' ', weeks: '5' }, phase)).toEqual({ goal: null, weeks: 5 })
})

// The cases lie just outside both limits, or aren't whole numbers at all.
test.each(['', '0', '27', '2.5'])('a phase doesn’t take "%s" weeks', weeks => {
  expect(problemOf({ ...formOf(first!), weeks })).toBe('A phase takes from 1 to 26 whole weeks.')
})

// The limit counts lines with text: a, b and c fit despite the blank line, a fourth entry doesn't.
test.each(['exitCriteria', 'risks'] as const)('a phase says so when it has no room for all %s', field => {
  expect(problemOf({ ...formOf(first!), [field]: 'a\nb\n\nc\n' })).toBe(null)
  expect(problemOf({ ...formOf(first!), [field]: 'a\nb\nc\nd' })).toMatch(/up to three/)
})
