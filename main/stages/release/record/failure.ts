// Words why the newest release has failed. The stage says so after a restart, too. In a pipeline with a loop, the failure may also have
// sent the work back to an earlier stage.

import { about, type Failure, newFailure } from '../../../core/result'
import { failureOfRun } from '../../../pipeline'
import { newestRun, pad2 } from '../../common/record'
import { returnedTo } from '../../starters'
import type { Stage10Memory } from '../memory'

type FailureRecord = Pick<Stage10Memory, 'project' | 'stage' | 'runs' | 'deployments'>

/** Null: the newest release hasn't failed, or it was a rollback, whose run isn't marked as failed. */
export function failureOf(record: FailureRecord): Failure | null {
  const run = newestRun(record)
  const [newest] = record.deployments
  if (run?.status !== 'failed' || newest?.result !== 'failed') return null
  const failure = failureOfRun(run)
  const loopText = loopReturnText(record, run.id)
  if (!loopText) return failure
  return failure?.message
    ? about(failure, `${failure.message.replace(/[.\s]+$/, '')}. ${loopText}`)
    : newFailure('returned', loopText)
}

/** Says to which stage a failed run has sent the work back. Null: it stayed where it was. */
export function loopReturnText({ project, stage }: FailureRecord, runId: string): string | null {
  const returned = returnedTo(project, stage, runId)
  if (!returned) return null
  const { number, name, loopReturn } = returned
  const attempt = loopReturn ? ` (attempt ${loopReturn.attempts} of ${loopReturn.maxAttempts})` : ''
  return `The loop went back to ${pad2(number)} · ${name}${attempt}: it runs again, then the release.`
}
