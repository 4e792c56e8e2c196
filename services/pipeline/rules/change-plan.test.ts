/*
 * Checks how a new pipeline is planned and then applied to a project with work in it. Projects are
 * built from a string with one letter for each stage, and target pipelines are variations of the
 * standard one. The table compares plans in a short written form, while the second test applies a
 * change and plans it again, which must find nothing left to do.
 */
import { expect, test } from 'vitest'
import type { PlannedChange, TemplateStage } from '../../../main/session/records'
import { STANDARD } from '../template-store'
import { applyChange, planChange } from './change-plan'
import { LOOP, lettersOf, projectAt } from './for-tests'
import type { Pipeline } from './pipeline-form'

const linear = (stages: TemplateStage[]): Pipeline => ({ kind: 'linear', stages, loop: null })
const without = (...kinds: string[]) => STANDARD.filter(({ kind }) => !kinds.includes(kind))
const changed = (kind: string, change: Partial<TemplateStage>) =>
  STANDARD.map(stage => (stage.kind === kind ? { ...stage, ...change } : stage))
/**
 * Gives "moved 10>9 applies", with + for a stage that had no number before and - for one that gets
 * none.
 */
const short = ({ change, stageNumber, previousNumber, effect }: PlannedChange) =>
  `${change} ${previousNumber ?? '+'}>${stageNumber ?? '-'} ${effect}`

const more = { tools: ['figma', 'pen_dev'] }
// The fourth letter decides the effect of the same new tools: finished work is kept, a stage under
// way blocks the change, and one in between takes them at its next run.
test.each<[letters: string, stages: TemplateStage[], plan: string[]]>([
  ['ddd-------', STANDARD, []],
  ['----------', changed('screen_flow', more), ['updated 4>4 applies']],
  ['dddd------', changed('screen_flow', more), ['updated 4>4 kept']],
  ['dddv------', changed('screen_flow', more), ['updated 4>4 next_run']],
  ['dddf------', changed('screen_flow', { mode: 'import' }), ['updated 4>4 restart']],
  ['dddr------', changed('screen_flow', more), ['updated 4>4 blocked']],
  ['dddd------', without('validation'), ['moved 10>9 applies', 'removed 9>- removed']],
  // The fourth stage would inherit the runs of the third, and has work that can't move.
  [
    'dddd------',
    without('visual_identity', 'validation').slice(0, 4),
    expect.arrayContaining(['moved 4>3 blocked', 'removed 3>- blocked']),
  ],
])('%s: planned changes', (letters, stages, plan) => {
  const { changes, blocked } = planChange(projectAt(letters), linear(stages))
  expect(changes.map(short)).toEqual(plan)
  expect(blocked).toHaveLength(changes.filter(({ effect }) => effect === 'blocked').length)
})

test('a change is applied without losing work, and what starts over keeps no approval', () => {
  // The new id matches no stage, so the fourth is paired by its kind. The other mode makes it
  // start over.
  const [first, ...rest] = changed('screen_flow', { mode: 'import', id: 'flow--import' })
  if (!first) throw new Error('no stages')
  // The first stage is already taken by its own id, so this second one of its kind finds no
  // partner and is added as number 11.
  const stages = [first, ...rest, { ...first, id: 'again', name: 'Again' }]
  const project = projectAt('dddv------')
  const after = applyChange(project, { kind: 'loop', stages, loop: LOOP })
  expect(lettersOf(after)).toBe('ddd--------')
  expect(after).toMatchObject({ kind: 'loop', loop: LOOP, iteration: 1 })
  // `toBe` asks for the same object: an unchanged stage is passed on, not copied.
  expect(after.stages[0]).toBe(project.stages[0])
  expect(after.stages[3]).toMatchObject({ mode: 'import', last_run_id: null, approved_at: null })
  expect(after.stages[10]).toMatchObject({ number: 11, name: 'Again', status: 'not_started' })
  expect(planChange(after, { kind: 'loop', stages, loop: LOOP }).changes).toEqual([])

  const [build, ...others] = LOOP.phases
  if (!build) throw new Error('no phases')
  // Only the trigger differs, so just one of the loop's sentences is new and the plan has a single
  // change.
  const manual = { ...LOOP, trigger: 'manual' as const, phases: [build, ...others] }
  expect(planChange(after, { kind: 'loop', stages, loop: manual }).changes).toEqual([
    expect.objectContaining({
      change: 'loop',
      details: [{ field: 'loop', summary: 'The next iteration starts by hand.' }],
    }),
  ])
})
