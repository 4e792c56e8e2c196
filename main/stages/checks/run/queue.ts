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
export function queueCheck(
  record: Pick<Stage07Memory, 'queue'>,
  key: CheckKey,
  { isNext = false } = {},
): boolean {
  if (isNext) record.queue = record.queue.filter(job => job.kind !== 'check' || job.key !== key)
  if (waitsForCheck(record, key)) return false
  record.queue.splice(isNext ? 0 : record.queue.length, 0, { kind: 'check', key })
  return true
}

/** False: it waits already, or is being mended. `taskId` is the pipeline service's, when it has one. */
export function queueFix(record: Waiting, findingId: string, taskId: string | null = null): boolean {
  const known = record.fixes.get(findingId)
  if (known?.status === 'running' || waitsForFix(record, findingId)) return false
  record.fixes.set(findingId, {
    status: 'queued',
    taskId: taskId ?? known?.taskId ?? null,
    commit: null,
    reason: null,
    costUsd: known?.costUsd ?? 0,
  })
  const check = record.queue.findIndex(({ kind }) => kind === 'check')
  record.queue.splice(check < 0 ? record.queue.length : check, 0, { kind: 'fix', findingId })
  return true
}

/** What an earlier attempt came to stays known. */
export function dropFix(record: Waiting, findingId: string): void {
  record.queue = record.queue.filter(job => job.kind !== 'fix' || job.findingId !== findingId)
  if (record.fixes.get(findingId)?.status === 'queued') record.fixes.delete(findingId)
}

/** Only the fix that is being made: the pass goes on with what waits. */
export function stopFix({ working, jobController }: Pick<Stage07Memory, 'working' | 'jobController'>): void {
  if (working?.fix) jobController?.abort(STOPPED)
}

/** What the run still lacks: checks that have no result, and those of the suite that it hasn't at all. */
export function queueMissingChecks(record: Stage07Memory): void {
  const missing = record.defs.filter(({ key }) => !rowOf(record, key)).map(def => newRow(def, record))
  record.checks = inSuiteOrder([...record.checks, ...missing])
  for (const row of record.checks) {
    if (isUnfinished(row) || lacksResult(row)) queueCheck(record, row.def.key)
  }
}
