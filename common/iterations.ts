// Which run speaks for a stage in an iteration of a loop. Whoever shows a stage, or builds on it, asks here.

import type { RunStatus } from './runs'

interface OneOfMany {
  number: number
  iteration: number
  status: RunStatus
}

const HAS_RESULT: readonly RunStatus[] = ['needs_review', 'done']

/**
 * A stage's result in an iteration: its newest run there that was approved, or waits for it. What is made once for all
 * iterations (`isMadeOnce`) stays the result until it is made anew. `runs` are the stage's, in any order.
 */
export function resultIn<Run extends OneOfMany>(
  runs: readonly Run[],
  iteration: number,
  isMadeOnce = false,
): Run | null {
  const results = runs.filter(
    run =>
      HAS_RESULT.includes(run.status) &&
      (run.iteration === iteration || (isMadeOnce && run.iteration < iteration)),
  )
  return results.sort((one, other) => other.number - one.number)[0] ?? null
}
