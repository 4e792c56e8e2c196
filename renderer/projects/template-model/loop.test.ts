/*
 * Checks loops from end to end: how a default one is made from stages, how a damaged one is made
 * sound, which stages later iterations skip, and how all this is put into sentences and kept in
 * drafts. Most tests start from the built-in standard stages and their default loop, while the
 * tests of normalizing use three bare stages with the ids 1 to 3. These fixtures are made once and
 * shared, so tests spread them into new objects instead of changing them. Many expectations are
 * whole sentences, so a change of wording has to be made here as well.
 */
import { describe, expect, test } from 'vitest'
import { firstIterationIds } from '../../../common/pipelines'
import type { TemplateLoop, TemplateStage } from '../../../main/session/records'
import {
  BUILT_IN_STANDARD,
  backlogStageId,
  defaultLoopFor,
  draftOf,
  firstIterationSummary,
  isDirty,
  iterationStartId,
  type LoopPhase,
  loopMeta,
  loopRules,
  newPhase,
  newStage,
  normalizeLoop,
  numberRanges,
  phaseSpan,
  templateInputOf,
  toggleFirstIteration,
  toLinearDraft,
  toLoopDraft,
  triggerLabel,
  withStages,
} from '.'

const standard = BUILT_IN_STANDARD.stages
const usual = defaultLoopFor(standard)
/**
 * The id is overwritten so that the tables below can name stages by short, fixed ids.
 */
const stage = (id: string): TemplateStage => ({ ...newStage('implementation'), id })
const abc = ['1', '2', '3'].map(stage)
const loopOf = (phases: LoopPhase[], more: Partial<TemplateLoop> = {}): TemplateLoop => ({
  reentryStageId: '1',
  trigger: 'production_approval',
  carryOver: 'none',
  phases,
  ...more,
})
/**
 * Leaves out phase ids and failure rules, so a phase can be compared as its name followed by its
 * stage ids.
 */
const shape = ({ phases }: TemplateLoop) => phases.map(({ name, stageIds }) => [name, ...stageIds])

test('the standard stages loop in five phases, with tests and deployments sending the work back', () => {
  expect(
    usual.phases.map(({ name, stageIds, onFailure }) => [name, stageIds.length, onFailure.returnToStageId]),
  ).toEqual([
    ['Plan', 2, null],
    ['Design', 2, null],
    ['Build', 2, null],
    ['Test', 1, 'implementation'],
    ['Deploy', 3, 'testing'],
  ])
  // A default loop is already sound, so normalizing must change nothing. The comparison includes
  // the phase ids, which therefore have to survive.
  expect(normalizeLoop(usual, standard)).toEqual(usual)
  // Five phases and Maintain make six. A phase counts as an approval gate only by the gate of its
  // last stage, so gates on stages inside a phase don't add to the four.
  expect(loopMeta(standard, usual)).toEqual(['6 phases', '10 stages', '4 approval gates', '2 return paths'])
  expect(loopRules(standard, usual).map(rule => Object.values(rule).join(': '))).toEqual([
    'Re-entry: Iteration N+1 starts at 02 · Features with the backlog collected by Maintain, after 10 · Deploy to production ships, and waits for you there: 01 · Premise / Need runs in the first iteration only.',
    'Return path: 07 · Testing fails its checks → back to 06 · Implementation, up to 3 attempts.',
    'Return path: 10 · Deploy to production fails its checks → back to 07 · Testing, up to 3 attempts.',
    'First iteration only: 01 · Premise / Need, 03 · Visual identity and 04 · Screen flow — SPEC.md, styleguide.md and design.pen stay approved in later iterations.',
    'Every iteration: 02 · Features, 05 · Phase breakdown and stages 06 – 10 run again.',
    'Maintain: Collects feedback, incidents and new feature requests into 02 · Features for the next loop.',
  ])
})

test('a stage whose usual phase is over stays in the open one', () => {
  // The first stage opens one phase and the testing stage a second. The third stage's usual phase
  // exists already but is over, so it joins the open one, which gives 1 and 2 stages.
  const stages = (['features', 'testing', 'features'] as const).map(newStage)
  expect(defaultLoopFor(stages).phases.map(phase => phase.stageIds.length)).toEqual([1, 2])
  expect(defaultLoopFor([])).toMatchObject({ reentryStageId: '', carryOver: 'none', phases: [] })
})

describe('a loop becomes sound', () => {
  // Each row holds a title, the phases as given with their stage ids, and the phases expected
  // after normalizing over the stages 1, 2 and 3. In "a phase that is over takes no more", stage 2
  // opens B, so stage 3 stays in B although A names it. In "the last claim holds", both phases
  // name stage 2, and the later entry in the map wins.
  test.each<[string, [string, string[]][], string[][]]>([
    [
      'phases follow the stages',
      [
        ['A', ['3']],
        ['B', ['1', '2']],
      ],
      [
        ['B', '1', '2'],
        ['A', '3'],
      ],
    ],
    [
      'empty phases keep their places',
      [
        ['A', ['1', '2']],
        ['B', []],
        ['C', ['3']],
      ],
      [['A', '1', '2'], ['B'], ['C', '3']],
    ],
    [
      'a phase that is over takes no more',
      [
        ['A', ['1', '3']],
        ['B', ['2']],
      ],
      [
        ['A', '1'],
        ['B', '2', '3'],
      ],
    ],
    [
      'strays join the stage before',
      [
        ['A', ['1']],
        ['B', ['3', 'gone']],
      ],
      [
        ['A', '1', '2'],
        ['B', '3'],
      ],
    ],
    [
      'the first stray joins the first phase',
      [
        ['A', []],
        ['B', ['2', '3']],
      ],
      [
        ['A', '1'],
        ['B', '2', '3'],
      ],
    ],
    [
      'the last claim holds',
      [
        ['A', ['1', '2']],
        ['B', ['2', '3']],
      ],
      [
        ['A', '1'],
        ['B', '2', '3'],
      ],
    ],
    ['there is a phase', [], [['Build', '1', '2', '3']]],
  ])('%s', (_, given, expected) => {
    const phases = given.map(([name, ids]) => newPhase(name, ids))
    expect(shape(normalizeLoop(loopOf(phases), abc))).toEqual(expected)
  })

  // Zero, null and text all round to 0 or NaN, which are falsy and give the default of 3. The
  // value -2 is truthy, so it is raised to 1 instead, 7 is cut to 5, and 2.5 is rounded up to 3.
  test.each([
    [0, 3],
    [null, 3],
    ['many', 3],
    [7, 5],
    [-2, 1],
    [2.5, 3],
  ])('%s attempts become %i', (maxAttempts, expected) => {
    // The cast lets the table pass text where the type wants a number, as an imported file might.
    // The return stage "gone" doesn't exist and must become null, while the action stays "return".
    const onFailure = { action: 'return', returnToStageId: 'gone', maxAttempts } as LoopPhase['onFailure']
    const loop = normalizeLoop(loopOf([{ ...newPhase('A', ['1']), onFailure }]), abc)
    expect(loop.phases[0]?.onFailure).toEqual({
      action: 'return',
      returnToStageId: null,
      maxAttempts: expected,
    })
    // Any action but "return" drops the stage and the attempts, even if they were filled in.
    const paused = loopOf([{ ...newPhase('A', ['1']), onFailure: { ...onFailure, action: 'pause' } }])
    expect(normalizeLoop(paused, abc).phases[0]?.onFailure).toEqual({
      action: 'pause',
      returnToStageId: null,
      maxAttempts: null,
    })
  })

  test('it re-enters at a stage that there is', () => {
    expect(normalizeLoop(loopOf([], { reentryStageId: 'gone' }), abc).reentryStageId).toBe('1')
    // Without stages there is no first one to fall back on, so the id is empty, and no "Build"
    // phase is added either.
    expect(normalizeLoop(loopOf([], { reentryStageId: 'gone' }), [])).toMatchObject({
      reentryStageId: '',
      phases: [],
    })
  })
})

describe('the stages of the first iteration', () => {
  // `usual` already has its list written out. Setting it to undefined brings back the choice by
  // kind, unless a test passes its own list.
  const chosen = (more: Partial<TemplateLoop>) =>
    firstIterationIds({ ...usual, firstIterationStageIds: undefined, ...more }, standard)

  test('are those of the usual kinds, or the chosen documents', () => {
    expect(chosen({})).toEqual(['premise', 'visual_identity', 'screen_flow'])
    // A `carryOver` of "none" wins over a list that still names stages.
    expect(chosen({ carryOver: 'none', firstIterationStageIds: ['premise'] })).toEqual([])
    // The stage that writes no document and the unknown id are dropped, and the rest come back in
    // the order of the stages, not of the list.
    expect(chosen({ firstIterationStageIds: ['implementation', 'features', 'gone', 'premise'] })).toEqual([
      'premise',
      'features',
    ])
    expect(normalizeLoop({ ...usual, firstIterationStageIds: [] }, standard).carryOver).toBe('none')
  })

  test('take a feature list along with its build plan', () => {
    const toggled = (id: string, on: boolean) => toggleFirstIteration(usual, standard, id, on)
    expect(toggled('features', true).firstIterationStageIds).toEqual([
      'premise',
      'features',
      'visual_identity',
      'screen_flow',
      'phase_breakdown',
    ])
    const both = { ...usual, ...toggled('features', true) }
    // Leaving out the build plan takes the feature list with it, which leads back to the usual
    // three stages. Toggling the testing stage gives the same three, because it writes no document
    // and can't be chosen.
    expect(toggleFirstIteration(both, standard, 'phase_breakdown', false)).toEqual(toggled('testing', true))
    const one = { ...usual, firstIterationStageIds: ['premise'] }
    expect(toggleFirstIteration(one, standard, 'premise', false).carryOver).toBe('none')
    // With "none" the old list counts as empty, so the toggle starts from nothing and has to set
    // `carryOver` again.
    expect(toggleFirstIteration({ ...one, carryOver: 'none' }, standard, 'premise', true)).toEqual({
      carryOver: 'approved_artifacts',
      firstIterationStageIds: ['premise'],
    })
  })

  test('may leave none for the next', () => {
    // The first five standard stages all write documents, so all of them can be left out of later
    // iterations.
    const documents = standard.slice(0, 5)
    const all = { ...usual, firstIterationStageIds: documents.map(({ id }) => id) }
    expect(iterationStartId(all, documents)).toBeNull()
    // With no feature list and no start left, the backlog falls back to the re-entry stage.
    expect(backlogStageId(all, documents)).toBe('premise')
    expect(loopRules(documents, { ...all, phases: [], trigger: 'manual' })[0]?.value).toBe(
      'Iteration N+1 re-enters at 01 · Premise / Need, when you start it, but every stage from there runs in the first iteration only.',
    )
  })

  test('are told by what stays of them', () => {
    // An output name of only spaces counts as missing, so this stage is told by its label and the
    // others by their outputs.
    const stages = standard.map(each => (each.id === 'premise' ? { ...each, artifactName: ' ' } : each))
    expect(firstIterationSummary(stages, usual)).toBe(
      '3 stages · 01 · Premise / Need, styleguide.md, design.pen',
    )
    expect(firstIterationSummary(stages, { ...usual, carryOver: 'none' })).toBe(
      'None · every stage runs again',
    )
  })
})

test('stages are told by their places', () => {
  expect(numberRanges([10, 2, 5, 9, 8])).toBe('02, 05 and 08 – 10')
  expect(usual.phases.slice(2, 4).map(phase => phaseSpan(phase, standard))).toEqual([
    'Stages 05 – 06',
    'Stage 07',
  ])
  expect(phaseSpan(newPhase('A'), standard)).toBe('No stages')
  expect(triggerLabel('production_approval', standard)).toBe('On 10 · Deploy to production approval')
  expect(triggerLabel('manual', [])).toBe('By hand — Start next iteration')
})

describe('a draft', () => {
  const draft = draftOf(BUILT_IN_STANDARD)

  test('keeps its loop aside while it is linear, and sends none', () => {
    // The built-in draft has no loop, so `toLoopDraft` first makes the default one with its five
    // phases. Going back to linear must keep that loop in the draft, though `templateInputOf`
    // sends null.
    const linear = toLinearDraft(toLoopDraft(draft))
    expect(linear.loop?.phases).toHaveLength(5)
    expect(templateInputOf(linear)).toMatchObject({ kind: 'linear', loop: null })
    expect(toLoopDraft(linear)).toEqual({ ...linear, kind: 'loop' })
    // A loop that is kept aside still follows changes to the stages, but a draft that never had
    // one doesn't get one this way.
    expect(withStages(linear, standard.slice(0, 2)).loop?.reentryStageId).toBe('premise')
    expect(withStages(draft, standard.slice(0, 2)).loop).toBeNull()
  })

  test('is dirty when saving it would change something', () => {
    expect(isDirty(draft, BUILT_IN_STANDARD)).toBe(false)
    // The loop kept aside isn't part of what a linear draft saves, so having tried one out doesn't
    // make the draft dirty.
    expect(isDirty(toLinearDraft(toLoopDraft(draft)), BUILT_IN_STANDARD)).toBe(false)
    // A draft without an id is dirty even if its content equals the template's.
    expect(isDirty({ ...draft, id: null }, BUILT_IN_STANDARD)).toBe(true)
    expect(isDirty(withStages(draft, standard.toReversed()), BUILT_IN_STANDARD)).toBe(true)
  })
})
