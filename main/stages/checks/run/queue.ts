// What is asked for and isn't done yet, in the order in which the pass takes it. Fixes come before the next check, so that
// a check that runs again sees all of them.

import { STOPPED } from '../../common/work'
import { lacksResult } from '../gate'
import type { Stage07Memory } from '../memory'
import type { CheckKey } from '../records'
import { isUnfinished, newRow, rowOf } from '../rows'
import { inSuiteOrder } from '../suite'

type Waiting = Pick<Stage07Memory, 'queue' | 'fixes'>

export const waitsForCheck = ({ queue }: Pick<Stage07Memory, 'queue'>, key: CheckKey): boolean =>
  queue.some(job => job.kind === 'check' && job.key === key)

const waitsForFix = ({ queue }: Pick<Stage07Memory, 'queue'>, findingId: string): boolean =>
  queue.some(job => job.kind === 'fix' && job.findingId === findingId)

/** False: it waits already. */
export function queueCheck(r: Pick<Stage07Memory, 'queue'>, key: CheckKey, { isNext = false } = {}): boolean {
  if (isNext) r.queue = r.queue.filter(job => job.kind !== 'check' || job.key !== key)
  if (waitsForCheck(r, key)) return false
  r.queue.splice(isNext ? 0 : r.queue.length, 0, { kind: 'check', key })
  return true
}

/** False: it waits already, or is being mended. `taskId` is the pipeline service's, when it has one. */
export function queueFix(r: Waiting, findingId: string, taskId: string | null = null): boolean {
  const known = r.fixes.get(findingId)
  if (known?.status === 'running' || waitsForFix(r, findingId)) return false
  r.fixes.set(findingId, {
    status: 'queued',
    taskId: taskId ?? known?.taskId ?? null,
    commit: null,
    reason: null,
    costUsd: known?.costUsd ?? 0,
  })
  const check = r.queue.findIndex(({ kind }) => kind === 'check')
  r.queue.splice(check < 0 ? r.queue.length : check, 0, { kind: 'fix', findingId })
  return true
}

/** What an earlier attempt came to stays known. */
export function dropFix(r: Waiting, findingId: string): void {
  r.queue = r.queue.filter(job => job.kind !== 'fix' || job.findingId !== findingId)
  if (r.fixes.get(findingId)?.status === 'queued') r.fixes.delete(findingId)
}

/** Only the fix that is being made: the pass goes on with what waits. */
export function stopFix({ working, jobController }: Pick<Stage07Memory, 'working' | 'jobController'>): void {
  if (working?.fix) jobController?.abort(STOPPED)
}

/** What the run still lacks: checks that have no result, and those of the suite that it hasn't at all. */
export function queueRest(r: Stage07Memory): void {
  const missing = r.defs.filter(({ key }) => !rowOf(r, key)).map(def => newRow(def, r))
  r.checks = inSuiteOrder([...r.checks, ...missing])
  for (const row of r.checks) {
    if (isUnfinished(row) || lacksResult(row)) queueCheck(r, row.def.key)
  }
}
