// Why the newest release has failed, as the stage says it also after a restart: in a loop, the work may have gone back to an earlier
// stage because of it.

import { about, type Failure, newFailure } from '../../../core/result'
import { failureOfRun } from '../../../pipeline'
import { newestRun, pad2 } from '../../common/record'
import { returnedTo } from '../../starters'
import type { Stage10Memory } from '../memory'

type Known = Pick<Stage10Memory, 'project' | 'stage' | 'runs' | 'deployments'>

/** Null: it hasn't, or a way back has, which sends nobody back. */
export function failureOf(record: Known): Failure | null {
  const run = newestRun(record)
  const [newest] = record.deployments
  if (run?.status !== 'failed' || newest?.result !== 'failed') return null
  const failure = failureOfRun(run)
  const back = wentBack(record, run.id)
  if (!back) return failure
  return failure?.message
    ? about(failure, `${failure.message.replace(/[.\s]+$/, '')}. ${back}`)
    : newFailure('returned', back)
}

/** Null: the work stayed where it was. */
export function wentBack({ project, stage }: Known, runId: string): string | null {
  const returned = returnedTo(project, stage, runId)
  if (!returned) return null
  const { number, name, loopReturn } = returned
  const attempt = loopReturn ? ` (attempt ${loopReturn.attempts} of ${loopReturn.maxAttempts})` : ''
  return `The loop went back to ${pad2(number)} · ${name}${attempt}: it runs again, then the release.`
}
