// What a click on "Approve" would approve: this run's report, of the version that is live, with all that its reviewer ignores.

import { newestRun } from '../common/record'
import type { Stage09Memory } from './memory'
import { phaseOf } from './record/phase'
import { waiversOf } from './record/waivers-file'
import { requirementWaiver, scenarioWaiver } from './verdict/waivers'

export function approves(r: Stage09Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(r)
  if (!run || phaseOf(r) !== 'ready') return null
  const { report, target, scenarios, requirements } = r
  const waivers = waiversOf(r.project.id)
  const waived = [
    ...scenarios.map(each => [each.key, scenarioWaiver(waivers, each)?.note]),
    ...requirements.map(each => [each.id, requirementWaiver(waivers, each, scenarios)?.note]),
  ].filter(([, note]) => note)
  return {
    what: `Run #${run.number}`,
    pieces: [run.id, report?.id, report?.currentVersion, target.version, target.deploymentId, waived],
  }
}
