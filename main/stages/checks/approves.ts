// What a click on "Approve" would approve: these results, of this code, with these decisions about what was found.

import { newestRun } from '../common/record'
import { gateReasons } from './gate'
import type { Stage07Memory } from './memory'

export function approves(r: Stage07Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(r)
  if (!run || gateReasons(r).length) return null
  const results = r.checks.map(({ id, attempt, status, code, findings }) => [
    id,
    attempt,
    status,
    code,
    findings.map(each => [each.id, each.resolution, each.resolutionReason]),
  ])
  return { what: `Run #${run.number}`, pieces: [run.id, r.code, results] }
}
