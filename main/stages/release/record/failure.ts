// Why the newest release has failed, as the stage says it also after a restart: in a loop, the work may have gone back to an earlier
// stage because of it.

import { newestRun, pad2 } from '../../common/record'
import { returnedTo } from '../../starters'
import type { Stage10Memory } from '../memory'

type Known = Pick<Stage10Memory, 'project' | 'stage' | 'runs' | 'deployments'>

/** Null: it hasn't, or a way back has, which sends nobody back. */
export function failureOf(r: Known): string | null {
  const run = newestRun(r)
  const [newest] = r.deployments
  if (run?.status !== 'failed' || newest?.result !== 'failed') return null
  const message = run.error?.message ?? null
  const back = wentBack(r, run.id)
  return message && back ? `${message.replace(/[.\s]+$/, '')}. ${back}` : (back ?? message)
}

/** Null: the work stayed where it was. */
export function wentBack({ project, stage }: Known, runId: string): string | null {
  const returned = returnedTo(project, stage, runId)
  if (!returned) return null
  const { number, name, loopReturn } = returned
  const attempt = loopReturn ? ` (attempt ${loopReturn.attempts} of ${loopReturn.maxAttempts})` : ''
  return `The loop went back to ${pad2(number)} · ${name}${attempt}: it runs again, then the release.`
}
