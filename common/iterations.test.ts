/*
 * Checks, on small hand-made runs and stages, which iteration, run and next stage get picked.
 */
import { expect, test } from 'vitest'
import { resultIn, runsIteration, stageAfter } from './iterations'
import type { RunStatus } from './runs'

test('a stage that was carried over has no runs of this iteration', () => {
  expect(runsIteration({ iteration: 2 }, { carried: null })).toBe(2)
  expect(runsIteration({ iteration: 2 }, { carried: { fromIteration: 1 } })).toBeNull()
  // Zero is no iteration, even with nothing carried over.
  expect(runsIteration({ iteration: 0 }, { carried: null })).toBeNull()
})

test('a stage’s result in an iteration is that of its newest run there that has one', () => {
  const run = (number: number, iteration: number, status: RunStatus) => ({ number, iteration, status })
  const runs = [
    run(3, 2, 'canceled'),
    run(1, 1, 'done'),
    run(2, 1, 'done'),
    run(5, 3, 'failed'),
    run(4, 3, 'needs_review'),
  ]
  // Run 5 is newer than run 4 but failed, so iteration 3 gives 4; iteration 2 has only a canceled
  // run.
  expect([1, 2, 3, 4].map(iteration => resultIn(runs, iteration)?.number)).toEqual([
    2,
    undefined,
    4,
    undefined,
  ])
  // With madeOnce, earlier results count too: iteration 2 falls back to run 2, iteration 4 to run
  // 4.
  expect([1, 2, 3, 4].map(iteration => resultIn(runs, iteration, true)?.number)).toEqual([2, 2, 4, 4])
})

test('the way on leads past what was carried over', () => {
  const stage = (number: number, status: string, carried = false) => ({
    number,
    status,
    carried: carried ? { fromIteration: 1 } : null,
  })
  const stages = [stage(1, 'done'), stage(2, 'done', true), stage(3, 'needs_review', true), stage(4, 'done')]
  // Stage 3 is carried over like stage 2, but isn't done, so it can't be passed over.
  expect(stageAfter(stages, 1)?.number).toBe(3)
  expect(stageAfter(stages, 3)?.number).toBe(4)
  expect(stageAfter(stages, 4)).toBeNull()
})
