// Why something can't be done with the stage now.

import { fail, type Result } from '../../../core/result'
import { no, refusedNow } from '../../common/work'
import { isFixing, type Stage09Memory } from '../memory'
import { mayRunAgain, phaseOf, refusalOf } from '../record/phase'
import type { Stage09View } from '../records'

export type Answer = Promise<Result<Stage09View>>

/** First in whatever changes the stage, but for a new run. `busy` is what it says while a validation goes on here. */
export function refuse(
  record: Stage09Memory,
  busy = 'The validation is still running.',
): Result<never> | null {
  const refused = refusedNow(record, busy)
  if (refused) return refused
  if (isFixing(record)) return fail('busy', 'The agent is fixing the app.')
  const refusal = refusalOf(record)
  return refusal ? no(refusal) : null
}

/** First in whatever a new run needs. An approval doesn't keep it back once something else is live than was approved. */
export function refuseRun(
  record: Stage09Memory,
  busy = 'The validation is already running.',
): Result<never> | null {
  const isOutdated = phaseOf(record) === 'approved' && mayRunAgain(record)
  const refused = refuse(record, busy)
  return refused?.ok === false && refused.error.code === 'invalid_state' && isOutdated ? null : refused
}
