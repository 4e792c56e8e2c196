// What a click on "Approve" would approve: these results, of this code, with these decisions about what was found.

import { newestRun } from '../common/record'
import { stagePhase } from './gate'
import type { Stage07Memory } from './memory'

export function approves(record: Stage07Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(record)
  if (!run || stagePhase(record) !== 'ready') return null
  const results = record.checks.map(({ id, attempt, status, code, findings }) => [
    id,
    attempt,
    status,
    // The code as it is now is the same: another one would have closed the gate.
    code,
    findings.map(each => [each.id, each.resolution, each.resolutionReason]),
  ])
  return { what: `Run #${run.number}`, pieces: [run.id, results, record.pending] }
}
