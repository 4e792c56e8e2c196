// Which run speaks for a stage in an iteration of a loop. Whoever shows a stage, or builds on it, asks here.

import type { CarryOver } from './pipelines'
import type { RunStatus } from './runs'

/** The iteration whose runs tell of a stage. Null: all of its runs do, as when its result was carried over from an earlier iteration. */
export const runsIteration = (
  { iteration }: { iteration: number },
  { carried }: { carried: object | null },
): number | null => (!carried && Number.isInteger(iteration) && iteration > 0 ? iteration : null)

interface Carriable {
  number: number
  status: string
  carried: object | null
}

/** Where the work goes on: what was carried over is done already. */
export const stageAfter = <Stage extends Carriable>(stages: readonly Stage[], number: number): Stage | null =>
  stages
    .filter(stage => stage.number > number && !(stage.carried && stage.status === 'done'))
    .sort((one, other) => one.number - other.number)[0] ?? null

interface RunOfStage {
  number: number
  iteration: number
  status: RunStatus
}

const HAS_RESULT: readonly RunStatus[] = ['needs_review', 'done']

/**
 * A stage's result in an iteration: its newest run there that was approved, or waits for it. What is made once for all
 * iterations (`isMadeOnce`) stays the result until it is made anew. `runs` are the stage's, in any order.
 */
export function resultIn<Run extends RunOfStage>(
  runs: readonly Run[],
  iteration: number,
  madeOnce = false,
): Run | null {
  const results = runs.filter(
    run =>
      HAS_RESULT.includes(run.status) &&
      (run.iteration === iteration || (madeOnce && run.iteration < iteration)),
  )
  return results.sort((one, other) => other.number - one.number)[0] ?? null
}

/** What a loop says of its later iterations. */
interface LoopRules {
  reentryStage: number
  firstIterationStages: readonly number[]
  carryOver: CarryOver
}

/** Later iterations go on with what the first one has made there. */
export const isMadeOnce = (loop: LoopRules | null, stage: number): boolean =>
  stage < (loop?.reentryStage ?? 1) ||
  (loop?.carryOver === 'approved_artifacts' && loop.firstIterationStages.includes(stage))

/** The number of the stage at which the next iteration really begins. */
export function restartOf(loop: LoopRules | null, stages: readonly { number: number }[]): number {
  const anew = stages.map(({ number }) => number).filter(number => !isMadeOnce(loop, number))
  return anew.length ? Math.min(...anew) : loop?.reentryStage || 1
}
