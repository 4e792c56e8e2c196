/*
 * Checks the rules behind the features screen as plain functions, without drawing anything: the
 * order of the list, the way from a feature to the dialog's texts and back, the reasons against an
 * approval, and what the gate says. The states come from the shared builders, and each case
 * overrides just what it is about.
 */
import { describe, expect, test } from 'vitest'
import { failedFeedback } from '../common/frame/feedback-draft'
import { APPROVED, artifactOf, featureOf, runOf, stageOf, view02 } from '../for-tests'
import { whyNotApprovable } from './actions'
import { changes, fieldsOf, formOf } from './dialog/feature-form'
import { gateOf, listed } from './gate'
import { iterationsOf } from './inputs/shipped-list'
import { byPriority, dependencyNames } from './list/features'

// c and e share priority and phase and keep their order. b has the same priority but no phase, so
// it follows them. Then come d as "should" and a as "wont".
test('the most important and earliest features come first, and else the list’s order holds', () => {
  const rows = [
    featureOf('a', { priority: 'wont', phase: null }),
    featureOf('b', { phase: null }),
    featureOf('c', { phase: 2 }),
    featureOf('d', { priority: 'should' }),
    featureOf('e', { phase: 2 }),
  ]
  expect(
    byPriority(rows)
      .map(({ name }) => name)
      .join(''),
  ).toBe('cebda')
})

describe('a feature in the dialog', () => {
  const login = featureOf('Login')
  const row = featureOf('Duty rota', { dependsOn: ['login', 'SMS service'], acceptance: ['One', 'Two'] })
  const rows = [login, row]

  // Opening a feature and saving it untouched must not count as an edit, although ids become names
  // on the way and lists become text.
  test('comes back as it was', () => {
    expect(dependencyNames(row, rows)).toEqual(['Login', 'SMS service'])
    expect(changes(fieldsOf(formOf(row, rows), rows, row.id), row)).toEqual({})
  })

  // The spaces around the name are trimmed before the comparison, so the priority is all that
  // remains.
  test('says only what was changed', () => {
    const form = { ...formOf(row, rows), priority: 'could' as const, name: ` ${row.name} ` }
    expect(changes(fieldsOf(form, rows, row.id), row)).toEqual({ priority: 'could' })
  })

  // "import,export" is joined to the known feature despite its spacing and case, and "Postal,
  // Inc." is known from another feature's dependencies. The later "Import" stays alone, since
  // "Import, Fax" is no known name.
  test('depends on names with commas in them', () => {
    const both = featureOf('Import, export', { dependsOn: ['Postal, Inc.'] })
    const all = [...rows, both]
    const form = { ...formOf(null, all), dependsOn: 'login, import,export, Postal, Inc., Import, Fax' }
    const dependsOn = ['login', both.id, 'Postal, Inc.', 'Import', 'Fax']
    expect(fieldsOf(form, all, null).dependsOn).toEqual(dependsOn)
    // The way back has to hold as well: names with commas, joined into one text, are split at the
    // same places again.
    const saved = featureOf('Sync', { dependsOn })
    expect(changes(fieldsOf(formOf(saved, [...all, saved]), [...all, saved], saved.id), saved)).toEqual({})
  })

  test('may be typed freely', () => {
    const form = {
      ...formOf(null, rows),
      name: 'New',
      phase: '0',
      dependsOn: 'LOGIN, , Fax ,duty rota',
      acceptance: '- one\n* two\n• three\n\n-four',
    }
    // Phase "0" becomes null, and the empty piece between the commas is dropped. "LOGIN" finds its
    // feature in spite of the case, but "duty rota" stays text, because `row.id` is given as the
    // feature's own id.
    expect(fieldsOf(form, rows, row.id)).toEqual({
      name: 'New',
      description: '',
      priority: 'should',
      phase: null,
      effort: null,
      dependsOn: ['login', 'Fax', 'duty rota'],
      rationale: null,
      acceptance: ['one', 'two', 'three', 'four'],
    })
  })
})

// The range goes from the lowest to the highest number, whatever the order. Equal ones count once,
// and an empty list reads as the first iteration.
test.each([
  [[3, 1], 'iterations 1–3'],
  [[2, 2], 'iteration 2'],
  [[], 'iteration 1'],
])('features of the iterations %j come from %s', (numbers, label) =>
  expect(iterationsOf(numbers.map(iteration => ({ iteration })))).toBe(label),
)

test.each([
  [[], ''],
  [['a'], 'a'],
  [['a', 'b', 'c'], 'a, b and c'],
])('%j reads “%s”', (items, text) => expect(listed(items)).toBe(text))

const LIST = { features: [featureOf('Login')] }
/**
 * `more` goes into the stage, not into the view. Parts of the view itself are spread around the
 * result.
 */
const review = (status: 'needs_review' | 'failed' | 'not_started' | 'running', more = {}) =>
  view02({ ...LIST, phase: 'review', stage: stageOf(2, { status, ...more }) })

// The stale list is held back, but not when its product is approved already: then the run found
// nothing to change. `toEqual` is needed for the case that gives only a part of the text.
test.each([
  [review('needs_review'), null],
  [view02({ features: [featureOf('Login', { included: false })] }), 'Include at least one feature'],
  [review('needs_review', { stale: true }), expect.stringContaining('This stage is stale')],
  [
    {
      ...review('needs_review', { stale: true }),
      product: artifactOf('PRODUCT.md', 1, { approval: 'approved' }),
    },
    null,
  ],
  [review('failed'), 'The last generation failed: regenerate or try again first.'],
  [review('not_started'), 'The last regeneration was stopped: regenerate to put the list back in review.'],
])('a list is held back from approval when there is a reason (%#)', (state, reason) =>
  expect(whyNotApprovable(state)).toEqual(reason),
)

// Several cases share a status and differ in one other part, such as `failure`, `stale` or the
// approval. They pin down which of these the gate looks at first.
test.each([
  ['Stage 02 interrupted', { ...review('failed'), failure: 'interrupted' as const }],
  ['Stage 02 failed', review('failed')],
  ['Regeneration stopped', review('not_started')],
  ['Your approval unlocks stage 03', review('needs_review')],
  ['Stage 02 approved', view02({ phase: 'approved', stage: stageOf(2, APPROVED) })],
  [
    'SPEC.md changed after approval',
    view02({ phase: 'approved', stage: stageOf(2, { ...APPROVED, stale: true }) }),
  ],
  [
    'SPEC.md changed',
    view02({ phase: 'approved', spec: artifactOf('SPEC.md', 3), stage: stageOf(2, { stale: true }) }),
  ],
  ['Generate, then curate', view02()],
  [undefined, view02({ phase: 'locked' })],
])('the gate says “%s”', (title, state) => {
  // The same for all cases, so that the title depends on the state alone.
  const context = {
    next: stageOf(3),
    canApprove: true,
    agentName: 'Claude',
    approver: 'Ines',
    lacks: [],
    premise: 1,
    scope: [],
  }
  expect(gateOf(state, context)?.title).toBe(title)
})

// Has the status of "Regeneration stopped" above, but also a canceled run and a failure. These
// make the gate point to the retry.
test('a list whose run somebody has stopped leads to “Try again”, which costs nothing', () => {
  const run = runOf(1, { status: 'canceled' })
  const state = { ...review('not_started'), run, failure: 'interrupted' as const }
  const context = {
    next: null,
    canApprove: true,
    agentName: 'Claude',
    approver: '',
    premise: 1,
    scope: [],
    lacks: [],
  }
  expect(gateOf(state, context)?.description).toMatch(/^The run was stopped\. Try again: /)
})

// The text comes back trimmed. Any work under way holds it back, even work without feedback of its
// own, and so does a run that hasn't failed or had no feedback.
test('feedback is lost only with the run that failed', () => {
  const run = runOf(2, { status: 'failed', inputs: { params: { feedback: ' Shorter. ' } } })
  expect(failedFeedback(run, null)).toBe('Shorter.')
  expect(failedFeedback(run, { feedback: null })).toBeNull()
  expect(failedFeedback({ ...run, status: 'needs_review' }, null)).toBeNull()
  expect(failedFeedback(runOf(1, { status: 'failed' }), null)).toBeNull()
})
