// Finds the reason of a failed step as a code, by which the known failures are recognised.

import type { DeployStep } from '../../../deploy/records'
import type { Stage08Memory } from '../memory'
import type { StepFailure } from '../records'
import { stepEvent, wasCanceled } from './fold'

export type FailureReason = Pick<StepFailure, 'code' | 'status'>

export function failureOfStep(
  record: Pick<Stage08Memory, 'events'>,
  { key }: Pick<DeployStep, 'key'>,
): FailureReason {
  if (wasCanceled(record)) return { code: 'canceled', status: null }
  const event = stepEvent(record, key)
  if (event?.status !== 'failed') return { code: null, status: null }
  const { code, status } = event.failure
  return { code, status }
}
