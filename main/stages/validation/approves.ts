// What a click on "Approve" would approve: this run's report, of the version that is live.

import { newestRun } from '../common/record'
import type { Stage09Memory } from './memory'
import { phaseOf } from './record/standing'

export function approves(r: Stage09Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(r)
  if (!run || phaseOf(r) !== 'ready') return null
  const { report, target } = r
  return {
    what: `Run #${run.number}`,
    pieces: [run.id, report?.id, report?.currentVersion, target.version, target.deploymentId],
  }
}
