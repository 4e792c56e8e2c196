/*
 * Exercises the template model through its index: editing drafts, finding the first problem in
 * them, describing gates and usage, and reading template files. Most editor tests start from two
 * shared drafts, the built-in ten-stage template as a linear draft and the same one with its
 * default loop. Edits answer new drafts, so the tests can share these without affecting each
 * other, and `toBe` can show that an edit with nothing to do hands back the very same draft.
 * Phases are compared in a short text form that names each phase and the places of its stages. The
 * file tests instead build small JSON templates and look at the finished draft.
 */
import { describe, expect, test } from 'vitest'
import { validMode } from '../../../common/stage-modes'
import {
  addPhase,
  BUILT_IN_STANDARD,
  copyPhase,
  defaultLoopFor,
  draftFromImport,
  draftOf,
  draftProblem,
  gateDescription,
  importedName,
  importWarningsText,
  type LoopPhase,
  modeOptions,
  movePhase,
  moveStageToPhase,
  newDraft,
  newPhase,
  newStage,
  parseTemplateFile,
  removePhase,
  stageSummary,
  type TemplateDraft,
  templateFileReader,
  toLoopDraft,
  usageNames,
  warningText,
} from '.'

/**
 * `draftOf` keeps the stored ids, which is why tests can name stages as 'features' or 'premise'.
 * Drafts made by `newDraft` get new ids, so their stages are looked up by place.
 */
const linear = draftOf(BUILT_IN_STANDARD)
const loop = toLoopDraft(linear)
const phase = (draft: TemplateDraft, name: string) => draft.loop!.phases.find(each => each.name === name)!
/**
 * Writes each phase as its name and the places of its stages, counted from 1, such as "Design 3
 * 4". A stage id that the draft doesn't hold would show up as 0.
 */
const shape = ({ loop, stages }: TemplateDraft) =>
  loop!.phases.map(({ name, stageIds }) =>
    [name, ...stageIds.map(id => stages.findIndex(stage => stage.id === id) + 1)].join(' '),
  )
/**
 * Puts the change in directly, without `normalizeLoop`, so that a broken loop reaches
 * `draftProblem` unrepaired.
 */
const changed = (name: string, change: Partial<LoopPhase>): TemplateDraft => ({
  ...loop,
  loop: {
    ...loop.loop!,
    phases: loop.loop!.phases.map(each => (each.name === name ? { ...each, ...change } : each)),
  },
})

test('stages made of one kind share nothing', () => {
  const one = newStage('testing')
  const other = newStage('testing')
  one.tools.push('linear')
  expect(other.tools).toHaveLength(4)
  // A stage made after the push still has four tools, so the push reached neither the other stage
  // nor the defaults that new stages are made from.
  expect(newStage('testing').tools).toHaveLength(4)
  expect(one.id).not.toBe(other.id)
  // The cast gets a kind past the type check that doesn't exist. Such a kind still yields a stage
  // instead of an error.
  expect(newStage('nothing' as never).name).toBe('Premise / Need')
})

test('only some kinds have modes', () => {
  expect(modeOptions('features')).toEqual([])
  expect(modeOptions('screen_flow').map(option => option.label)).toEqual([
    'Standard',
    'One page in sections',
    'Import a design',
  ])
  // A mode is kept only where the kind has it. One that belongs to no such kind, or comes without
  // a kind, becomes null.
  expect([
    validMode('screen_flow', 'import'),
    validMode('features', 'landing'),
    validMode(null, 'quick'),
  ]).toEqual(['import', null, null])
})

describe('in the editor', () => {
  test('a new draft takes over everything but the ids', () => {
    const draft = newDraft('Copy', '', linear.stages, loop.loop)
    const ids = new Set(linear.stages.map(stage => stage.id))
    expect(draft.stages.some(stage => ids.has(stage.id))).toBe(false)
    expect(shape(draft)).toEqual(shape(loop))
    // The loop's references must move to the new ids along with the stages. Index 5 is the
    // implementation stage, to which the Test phase returns.
    expect(phase(draft, 'Test').onFailure.returnToStageId).toBe(draft.stages[5]!.id)
    // Features (index 1) and phase breakdown (index 4) are both left out: `draftProblem` accepts
    // them only when they run in the same iterations.
    expect(draft.loop!.firstIterationStageIds).toEqual([0, 2, 3].map(index => draft.stages[index]!.id))
    expect(draftProblem(draft)).toBeNull()
  })

  test('stages move between phases', () => {
    // The new phase goes right after Plan but is called "Phase 6", because the name counts the
    // five phases there are and not the place.
    const { draft, phaseId } = addPhase(loop, phase(loop, 'Plan').id)
    const moved = moveStageToPhase(draft, 'features', phaseId)
    expect(shape(moved).slice(0, 3)).toEqual(['Plan 1', 'Phase 6 2', 'Design 3 4'])
    // The empty phase takes the stage after those of the phases before it. Only premise is left
    // there, so features lands at index 1, where it was.
    expect(moved.stages).toEqual(loop.stages)
    // Design already has stages, so premise goes after the last of them: without premise that is
    // index 2, and it is inserted at index 3. Plan stays behind as an empty phase.
    const later = moveStageToPhase(moved, 'premise', phase(moved, 'Design').id)
    expect(shape(later).slice(0, 3)).toEqual(['Plan', 'Phase 6 1', 'Design 2 3 4'])
    expect(later.stages.slice(0, 4).map(({ id }) => id)).toEqual([
      'features',
      'visual_identity',
      'screen_flow',
      'premise',
    ])
    // A stage that is already in the phase and a phase that doesn't exist both leave the draft as
    // it is.
    expect(moveStageToPhase(loop, 'premise', phase(loop, 'Plan').id)).toBe(loop)
    expect(moveStageToPhase(loop, 'premise', 'gone')).toBe(loop)
  })

  test('phases are added, removed, copied and moved', () => {
    // The linear draft has no loop yet, so `addPhase` first gives it the default one and then
    // appends to that.
    const added = addPhase(linear)
    expect(shape(added.draft)).toEqual([...shape(loop), 'Phase 6'])
    expect(added.draft.kind).toBe('loop')

    // The first phase hands its stages to the start of the next one, any other phase to the end of
    // the one before. Both ways keep the stages in pipeline order, so both give 1 2 3 4.
    expect(shape(removePhase(loop, phase(loop, 'Plan').id))[0]).toBe('Design 1 2 3 4')
    expect(shape(removePhase(loop, phase(loop, 'Design').id))[0]).toBe('Plan 1 2 3 4')
    const only = { ...linear, loop: { ...loop.loop!, phases: [newPhase('All')] } }
    expect(removePhase(only, phase(only, 'All').id)).toBe(only)

    const copied = copyPhase(loop, phase(loop, 'Test').id)
    // The copied stage is inserted as number 8 and shifts Deploy from 8 9 10 to 9 10 11.
    expect(shape(copied).slice(3)).toEqual(['Test 7', 'Test copy 8', 'Deploy 9 10 11'])
    expect(copied.stages[7]?.name).toBe('Testing copy')
    // The copy returns to the same stage as the original, which lies before the copy, too.
    expect(phase(copied, 'Test copy').onFailure).toEqual(phase(loop, 'Test').onFailure)

    const swapped = movePhase(loop, phase(loop, 'Design').id, -1)
    expect(shape(swapped).slice(0, 2)).toEqual(['Design 1 2', 'Plan 3 4'])
    // The stages themselves must be reordered along with the phases, or the draft would break the
    // rule that phases list them in order.
    expect(swapped.stages[0]?.id).toBe('visual_identity')
    // The first phase has no neighbour above and the last none below, so neither moves.
    expect(movePhase(loop, phase(loop, 'Plan').id, -1)).toBe(loop)
    expect(movePhase(loop, phase(loop, 'Deploy').id, 1)).toBe(loop)
  })

  // The rows follow the order of the checks, and each draft must pass all those before the one it
  // is meant for. The blank phase name appears twice: it does no harm in a linear draft and is a
  // problem in a loop. Plan with premise alone leaves nine ids for ten stages. The empty "Phase 6"
  // gets past that comparison because it adds no id. Test can't return to 'testing', its own
  // stage, as only the six stages before it qualify.
  test.each<[string | null, TemplateDraft]>([
    [null, loop],
    [null, { ...changed('Plan', { name: ' ' }), kind: 'linear' }],
    ['Give the template a name.', { ...loop, name: ' ' }],
    [
      'Stage 02 needs a name.',
      { ...linear, stages: linear.stages.with(1, { ...linear.stages[1]!, name: '' }) },
    ],
    ['Add at least one phase to the loop.', { ...loop, loop: null }],
    ['A loop template needs at least one stage.', { ...loop, stages: [] }],
    ['Every stage must be in exactly one phase, in order.', changed('Plan', { stageIds: ['premise'] })],
    ['Phase 1 needs a name.', changed('Plan', { name: ' ' })],
    ['Phase “Phase 6” has no stages. Add one or remove the phase.', addPhase(loop).draft],
    [
      'Choose the stage phase “Test” returns to.',
      changed('Test', { onFailure: { action: 'return', returnToStageId: null } }),
    ],
    [
      'Phase “Test” must return to a stage before it.',
      changed('Test', { onFailure: { action: 'return', returnToStageId: 'testing' } }),
    ],
    ['Choose the stage the loop re-enters at.', { ...loop, loop: { ...loop.loop!, reentryStageId: 'gone' } }],
    [
      '02 · Features and 05 · Phase breakdown must run in the same iterations: mark both as first iteration only, or neither.',
      { ...loop, loop: { ...loop.loop!, firstIterationStageIds: ['features'] } },
    ],
  ])('the first problem is %s', (problem, draft) => expect(draftProblem(draft)).toBe(problem))
})

// The index counts from 0 while the text counts from 1, so index 0 speaks of stage 02 as the next
// one. Index 9 is the last of ten, where the pipeline completes instead. Index 6 is the testing
// stage, which has wording of its own for a failure.
test.each([
  ['approval', 0, 'Stop and wait for a reviewer before stage 02 starts.'],
  ['approval', 9, 'Stop and wait for a reviewer before the pipeline completes.'],
  ['auto', 0, 'Start stage 02 as soon as SPEC.md exists.'],
  ['auto', 9, 'Complete the pipeline as soon as Production URL exists.'],
  ['pause_on_failure', 6, 'Continue when tests pass. Stop and notify when they fail.'],
  ['pause_on_failure', 7, 'Continue when the stage succeeds. Stop and notify when it fails.'],
] as const)('a gate of %s after stage %i is described', (gate, index, text) => {
  expect(gateDescription(gate, linear.stages[index]!, index, 10)).toBe(text)
})

test('a template is summed up', () => {
  expect(stageSummary(linear.stages)).toBe('10 stages · 8 gates')
  expect(stageSummary(linear.stages, defaultLoopFor(linear.stages))).toBe('10 stages · 4 gates')
  // The count may exceed the names that are given: 5 projects with A and B named leave "3 more".
  // With no names, the text falls back to the count alone.
  const used = (projectCount: number, ...names: string[]) =>
    usageNames({ usage: { projectCount, projects: names.map(name => ({ name })) } })
  expect([used(0), used(1), used(5, 'A', 'B'), used(3, 'A', 'B', 'C')]).toEqual([
    'Not used yet',
    'Used by 1 project',
    'Used by A, B and 3 more',
    'Used by A, B, C',
  ])
})

describe('a template file', () => {
  const parse = (template: unknown) => {
    const result = parseTemplateFile(JSON.stringify(template))
    // Throwing narrows the result to a parsed one and puts the parser's own message into the test
    // report.
    if (!result.ok) throw new Error(result.error)
    return result
  }

  // The name decides first, so JSON text in a .yaml file still goes to the service, as does a
  // .json file that can't be parsed. A version is also looked for inside `data`. The bare list
  // counts as readable JSON here, and `parseTemplateFile` refuses it later.
  test.each([
    ['pipeline.yaml', '{"stages":[]}', 'api'],
    ['pipeline.json', 'stages:', 'api'],
    ['pipeline.json', '{"data":{"apiVersion":"1"}}', 'api'],
    [' Pipeline.JSON ', '[]', 'json'],
    ['pipeline.json', '{"stages":[]}', 'json'],
  ])('%s with %s is read by "%s"', (name, text, reader) =>
    expect(templateFileReader(name, text)).toBe(reader),
  )

  // One bad stage refuses the whole file. The null entry is read as a stage without fields, hence
  // the empty kind in the message.
  test.each([
    ['{', 'The file isn’t valid JSON.'],
    ['[]', 'Expected a template with a "stages" list.'],
    [
      '{"stages":[{"kind":"premise"},null]}',
      'Stage 2 has an unknown kind “”. Use one of: premise, features, visual_identity, screen_flow, phase_breakdown, implementation, testing, deploy_test, validation, deploy_production.',
    ],
  ])('%s is refused', (text, error) => expect(parseTemplateFile(text)).toEqual({ ok: false, error }))

  test('is completed with what is usual', () => {
    const { draft, dropped } = parse({
      data: {
        stages: [
          { kind: 'testing' },
          {
            kind: 'premise',
            name: ' Idea ',
            artifactName: '',
            tools: ['claude_code', 'abacus', 'claude_code'],
            gate: 'never',
            maxAttempts: '2',
            mode: 'quick',
          },
          { kind: 'testing', tools: [], maxAttempts: 5 },
        ],
      },
    })
    // The file gives neither a name nor a kind, and only the kind "loop" brings a loop.
    expect(draft).toMatchObject({ name: 'Imported template', kind: 'linear', loop: null })
    // An empty artifact name or tool list counts as given and is kept, whereas a gate or mode that
    // doesn't exist for the stage falls back. Attempts must be 1, 2 or 3: the text '2' is
    // converted, and 5 gives way to the default of 2. The repeated tool is listed once.
    expect(draft.stages).toMatchObject([
      { name: 'Testing', gate: 'pause_on_failure', maxAttempts: 2 },
      {
        name: 'Idea',
        artifactName: '',
        tools: ['claude_code'],
        gate: 'approval',
        maxAttempts: 2,
        mode: null,
      },
      { tools: [], maxAttempts: 2 },
    ])
    expect(dropped).toEqual(['abacus'])
  })

  test('brings its loop along, whatever its stages are called there', () => {
    const stages = [
      { kind: 'premise', id: 'a' },
      { kind: 'implementation', id: 'b' },
      { kind: 'testing', id: 'c' },
    ]
    const onFailure = { action: 'return', returnToStageId: 'b', maxAttempts: 9 }
    const read = (more: object) => parse({ kind: 'loop', stages, loop: more }).draft
    const full = read({
      reentryStageId: 'b',
      trigger: 'manual',
      phases: [
        { name: 'Make', stageIds: ['a', 'b'] },
        { stageIds: ['c'], onFailure },
      ],
    })
    expect(shape(full)).toEqual(['Make 1 2', 'Phase 2 3'])
    // Ids change twice, from the file's to those of `newStage` and then to those of `newDraft`, so
    // the loop can only be compared with the finished draft's stages.
    const [premise, built] = full.stages.map(({ id }) => id)
    // What the file leaves out is filled in, including the stages of the first iteration. The 9
    // attempts for a return come out as 5. The empty object stands for a first phase that isn't
    // checked further.
    expect(full.loop).toMatchObject({
      reentryStageId: built,
      trigger: 'manual',
      carryOver: 'approved_artifacts',
      firstIterationStageIds: [premise],
      phases: [{}, { onFailure: { returnToStageId: built, maxAttempts: 5 } }],
    })
    // The first phase lists no stages and 'x' matches no id in the file, so no phase claims a
    // stage. All three then end up in the first phase.
    expect(shape(read({ phases: [{ name: 'One' }, { name: 'Two', stageIds: ['x'] }] }))).toEqual([
      'One 1 2 3',
      'Two',
    ])
    // Without phases, the loop in the file is passed over for the default one, which here has a
    // phase for each of the three stages.
    expect(shape(read({}))).toEqual(['Plan 1', 'Build 2', 'Test 3'])
    // A list that is given but empty differs from a missing one: nothing is filled in, and the
    // loop carries nothing over.
    expect(read({ phases: [{}], firstIterationStageIds: [] }).loop?.carryOver).toBe('none')
  })

  test('gets a name that is free', () => {
    // Names are compared trimmed and in lower case, so "plan " takes the plain name and "Plan
    // (Imported)" the first ending.
    expect(importedName('Plan', ['plan ', 'Plan (Imported)'])).toBe('Plan (imported 2)')
    const long = 'x'.repeat(80)
    // The ending has 11 characters, which leaves 69 of the 80 for the name itself.
    expect(importedName(long, [long])).toBe(`${'x'.repeat(69)} (imported)`)
    expect(draftFromImport({ name: 'Plan' }, ['Plan'])).toMatchObject({ name: 'Plan (imported)', stages: [] })
  })

  test('is told with what was left out', () => {
    const warning = { field: 'spec.x', issue: 'unknown', line: 3 }
    // A missing line drops the brackets, and an empty field lets the line number open the text.
    expect([warning, { ...warning, line: null }, { ...warning, field: '' }].map(warningText)).toEqual([
      'spec.x (line 3): unknown',
      'spec.x: unknown',
      'Line 3: unknown',
    ])
    // Four warnings are shown, so six leave 2 to be counted.
    expect(importWarningsText(Array(6).fill({ field: '', issue: 'no', line: null }))).toBe(
      'no; no; no; no; and 2 more',
    )
  })
})
