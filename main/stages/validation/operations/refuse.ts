// Tells why the user can't change something in the stage now.

import { fail, type Result } from '../../../core/result'
import { no, refusedNow } from '../../common/work'
import { isFixing, type Stage09Memory } from '../memory'
import { mayRunAgain, phaseOf, refusalOf } from '../record/phase'
import type { Stage09View } from '../records'

export type Answer = Promise<Result<Stage09View>>

/**
 * Called first by every operation that changes the stage, except for a new run. `busy` is the message while a validation runs
 * here.
 */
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

/**
 * Called first by every operation for a new run. An approved stage may run again when another version is live than was
 * approved.
 */
export function refuseRun(
  record: Stage09Memory,
  busy = 'The validation is already running.',
): Result<never> | null {
  const refused = refuse(record, busy)
  // Refused by the stage's phase, as an approved one. While somebody works on the stage, the code is another one.
  const isForApproval = refused?.ok === false && refused.error.code === 'invalid_state'
  const isOutdated = phaseOf(record) === 'approved' && mayRunAgain(record)
  return isForApproval && isOutdated ? null : refused
}
