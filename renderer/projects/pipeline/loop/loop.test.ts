/*
 * Checks the ring's geometry and the figures and phrases derived from a loop's stages, all as
 * plain functions without rendering anything. Two small builders turn lists of statuses into
 * stages and projects, while the cases on an iteration's phrase use the shared `loopOf` and
 * `stagesOf`. Expected coordinates, percentages and texts are written out in full, so a change to
 * the view's size, the radius, the rounding or the wording shows up here.
 */
import { describe, expect, test } from 'vitest'
import type { Project, Stage } from '../../../../main/session/records'
import { loopOf, stagesOf } from '../for-tests'
import {
  canStartNextIteration,
  iterationPhrase,
  loopPercent,
  nextIterationNote,
  ordinal,
  phaseProgress,
  stageSpan,
} from './loop'
import { arcPath, CX, CY, labelStyle, pctX, pctY, RADIUS, ringPositions, sideOf } from './ring'

/**
 * Numbers follow the position, from 1. The cast is needed because only these three fields are
 * filled in.
 */
const stages = (...statuses: Stage['status'][]) =>
  statuses.map((status, index) => ({ number: index + 1, name: `Stage ${index + 1}`, status }) as Stage)

/**
 * At iteration 2, so the notes below speak of 3 as the next one. Called without statuses, it has
 * no stages.
 */
const project = (...statuses: Stage['status'][]) =>
  ({
    pipelineKind: 'loop',
    loop: { reentryStage: 2, phases: [] },
    iteration: 2,
    stages: stages(...statuses),
  }) as unknown as Project

describe('the ring', () => {
  test('goes clockwise from the top, the labels outside', () => {
    // The positions are relative to the ring's centre, which is added to get places in the view:
    // the first is 400, 316 - 215 = 101, and 101 of 632 is 15.98%.
    const places = ringPositions(10, RADIUS).map(({ x, y }) => [CX + x, CY + y] as const)
    // Ten stages stand 36° apart. Only the first and the sixth lie on the vertical axis, where
    // height decides between top and bottom.
    expect(places.map(([x, y]) => [pctX(x), pctY(y), sideOf(x, y)])).toEqual([
      ['50.00%', '15.98%', 'top'],
      ['65.80%', '22.48%', 'right'],
      ['75.56%', '39.49%', 'right'],
      ['75.56%', '60.51%', 'right'],
      ['65.80%', '77.52%', 'right'],
      ['50.00%', '84.02%', 'bottom'],
      ['34.20%', '77.52%', 'left'],
      ['24.44%', '60.51%', 'left'],
      ['24.44%', '39.49%', 'left'],
      ['34.20%', '22.48%', 'left'],
    ])
    // Measured from the bottom edge: 101 - 34 = 67, 632 - 67 = 565, and 565 of 632 is 89.40%.
    expect(labelStyle('top', 400, 101)).toEqual({ left: '50.00%', bottom: '89.40%' })
    expect(labelStyle('right', 526.37, 142.06)).toEqual({ left: '70.05%', top: '22.48%' })
    // Measured from the right edge, so it mirrors the case above: 800 - (273.63 - 34) = 560.37,
    // which is 70.05% of 800.
    expect(labelStyle('left', 273.63, 489.94)).toEqual({ right: '70.05%', top: '77.52%' })
  })

  // A count that isn't a number or is negative gives no places, and a fraction is cut off: 2.7
  // becomes 2, half a turn apart.
  test.each([
    [Number.NaN, []],
    [-1, []],
    [1, [{ x: 0, y: -215, angle: -90 }]],
    [
      2.7,
      [
        { x: 0, y: -215, angle: -90 },
        { x: 0, y: 215, angle: 90 },
      ],
    ],
  ])('has a place for each of %s stages', (count, places) => {
    expect(ringPositions(count, RADIUS)).toEqual(places)
  })

  // The sweeps are 36°, 180°, 290° and 36°. Exactly 180° still counts as a small arc, and only
  // 290° sets the flag for a large one. The last case passes the top: -90 - 234 = -324, which
  // wraps to 36.
  test.each([
    [-90, -54, 'M 400 101 A 215 215 0 0 1 526.37 142.06'],
    [-90, 90, 'M 400 101 A 215 215 0 0 1 400 531'],
    [-90, 200, 'M 400 101 A 215 215 0 1 1 197.97 242.47'],
    [234, -90, 'M 273.63 142.06 A 215 215 0 0 1 400 101'],
  ])('is drawn from %d° to %d°', (from, to, path) => expect(arcPath(CX, CY, RADIUS, from, to)).toBe(path))
})

// A failed stage or one in review doesn't hold the next iteration back if the last stage is done,
// but a queued one does.
test.each([
  [project('done', 'needs_review', 'failed', 'done'), true],
  [project('queued', 'done'), false],
  [project('done', 'needs_review'), false],
  [project(), false],
  [{ ...project('done'), pipelineKind: 'linear' } as Project, false],
  [null, false],
])('the next iteration may begin once the last stage has shipped and nothing works (case %#)', (of, may) => {
  expect(canStartNextIteration(of)).toBe(may)
})

// The project has two stages, so for 7 no name is found and the text keeps the bare number.
test.each([
  [3, 2, 'Iteration 3 starts again at 02 · Stage 2, with the 3 open backlog items.'],
  [1, 7, 'Iteration 3 starts again at 07, with the open backlog item.'],
  [0, 2, 'Iteration 3 starts again at 02 · Stage 2.'],
])('with %i open items and re-entry at %i: %s', (open, reentryStage, body) => {
  const of = project('done', 'done')
  const note = nextIterationNote({ ...of, loop: { ...of.loop!, reentryStage } }, open)
  expect(note).toEqual({ title: 'Iteration 2 is complete.', body })
})

test('the next iteration is announced where it begins, not at a stage that only the first one has', () => {
  const of = project('done', 'done')
  const loop = {
    ...of.loop!,
    reentryStage: 1,
    firstIterationStages: [1],
    carryOver: 'approved_artifacts' as const,
  }
  expect(nextIterationNote({ ...of, loop }, 0).body).toBe('Iteration 3 starts again at 02 · Stage 2.')
})

test.each([
  [['failed', 'running'], 'danger'],
  [['needs_review', 'running'], 'warning'],
  [['queued', 'done'], 'accent'],
  [['done', 'done'], 'success'],
  [['done', 'not_started'], 'neutral'],
  [[], 'neutral'],
] as const)('a phase with %j stages is %s', (statuses, tone) => {
  // The added failed stage gets the number after the phase's last, so it lies outside the phase
  // and must not turn the tone to danger.
  const others = stages(...statuses, 'failed')
  expect(phaseProgress({ stages: statuses.map((_, index) => index + 1) }, others).tone).toBe(tone)
})

test('a phase whose work waits for a person says so', () => {
  // The status alone would give accent. The tone has to come from the stage's standing, which
  // takes `waitsFor` into account.
  const stages = [{ number: 1, status: 'running', waitsFor: 'Your answers' }] as const
  expect(phaseProgress({ stages: [1] }, stages).tone).toBe('warning')
})

// The first three share one state, so their phrases come from the stages. The fourth comes from
// the state itself.
test.each([
  ['not started', [], 'running'],
  ['running', ['done', 'running'], 'running'],
  ['stage 02 is next', ['done'], 'running'],
  ['waiting approval', ['done', 'needs_review'], 'waiting_approval'],
] as const)('an iteration is %s', (phrase, statuses, state) => {
  const looping = loopOf(stagesOf([...statuses]), { state })
  expect(iterationPhrase(looping)).toBe(phrase)
  // Being paused goes before everything else.
  expect(iterationPhrase({ ...looping, paused: true })).toBe('paused')
})

test('an iteration that has only taken over what was approved before hasn’t started', () => {
  const carried = { carried: { fromIteration: 1 } }
  // Without the `carried` mark, the done stage would make this "stage 02 is next".
  const looping = loopOf(stagesOf(['done'], { 1: carried }), { currentStage: 2 })
  expect(iterationPhrase(looping)).toBe('not started')
})

test('shares, spans and ordinals', () => {
  expect(loopPercent(stages('done', 'done', 'failed'))).toBe(67)
  expect(loopPercent([])).toBe(0)
  // The order doesn't matter and gaps don't show: 7, 6, 9 spans 06 to 09.
  expect([[], [5], [7, 6, 9]].map(stageSpan)).toEqual(['—', '05', '06 – 09'])
  expect([1, 2, 3, 4, 11, 13, 21, 102, 111, -1, 2.9].map(ordinal)).toEqual([
    '1st',
    '2nd',
    '3rd',
    '4th',
    '11th',
    '13th',
    '21st',
    '102nd',
    '111th',
    '-1st',
    '2nd',
  ])
})
