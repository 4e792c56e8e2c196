// The queue of checks and fixes. A pass (drive.ts) takes one after the other until none is left. Fixes come before the checks, so that a
// check that runs again sees all of them.

import { STOPPED } from '../../common/work'
import { lacksResult } from '../gate'
import type { Stage07Memory } from '../memory'
import type { CheckKey } from '../records'
import { isUnfinished, newRow, rowOf } from '../rows'
import { inSuiteOrder } from '../suite'

type QueueRecord = Pick<Stage07Memory, 'queue' | 'fixes'>

export const waitsForCheck = ({ queue }: Pick<Stage07Memory, 'queue'>, key: CheckKey): boolean =>
  queue.some(job => job.kind === 'check' && job.key === key)

const waitsForFix = ({ queue }: Pick<Stage07Memory, 'queue'>, findingId: string): boolean =>
  queue.some(job => job.kind === 'fix' && job.findingId === findingId)

/** Answers false when the check waits already. With `isNext`, it goes before all others, even if it has waited behind them. */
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

/** Answers false when the fix waits already, or is being made. `taskId` is its task in the pipeline service, if it has a new one. */
export function queueFix(record: QueueRecord, findingId: string, taskId: string | null = null): boolean {
  const earlierFix = record.fixes.get(findingId)
  if (earlierFix?.status === 'running' || waitsForFix(record, findingId)) return false
  record.fixes.set(findingId, {
    status: 'queued',
    taskId: taskId ?? earlierFix?.taskId ?? null,
    commit: null,
    reason: null,
    costUsd: earlierFix?.costUsd ?? 0,
  })
  const firstCheck = record.queue.findIndex(({ kind }) => kind === 'check')
  record.queue.splice(firstCheck < 0 ? record.queue.length : firstCheck, 0, { kind: 'fix', findingId })
  return true
}

/** Takes a fix out of the queue. The result of one that was made before stays in the record. */
export function dropFix(record: QueueRecord, findingId: string): void {
  record.queue = record.queue.filter(job => job.kind !== 'fix' || job.findingId !== findingId)
  if (record.fixes.get(findingId)?.status === 'queued') record.fixes.delete(findingId)
}

/** Stops only the fix that is being made. The pass goes on with what waits. */
export function stopFix({ working, jobController }: Pick<Stage07Memory, 'working' | 'jobController'>): void {
  if (working?.fix) jobController?.abort(STOPPED)
}

/** Queues the checks that have no result yet, and adds those of the suite that the run doesn't have at all. */
export function queueMissingChecks(record: Stage07Memory): void {
  const missing = record.defs.filter(({ key }) => !rowOf(record, key)).map(def => newRow(def, record))
  record.checks = inSuiteOrder([...record.checks, ...missing])
  for (const row of record.checks) {
    if (isUnfinished(row) || lacksResult(row)) queueCheck(record, row.def.key)
  }
}
