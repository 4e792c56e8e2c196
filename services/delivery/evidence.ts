// What testing and validation found in a run, for the rules that decide how its stage goes on.

import type { Evidence } from '../pipeline/rules/gates'
import type { Db } from '../storage/database'
import { requirementsOfRun, scenariosOfRun } from './validation'

export async function evidenceOf(db: Db, runId: string): Promise<Evidence> {
  const scenarios = await scenariosOfRun(db, runId)
  const requirements = await requirementsOfRun(db, runId)
  return {
    findings: await findingsOfRun(db, runId),
    failedScenarios: scenarios.filter(scenario => scenario.status === 'failed').length,
    unverifiedRequirements: requirements.filter(requirement => !requirement.verified).length,
  }
}

export const findingsOfRun = (db: Db, runId: string) =>
  db
    .selectFrom('findings')
    .innerJoin('checks', 'checks.id', 'findings.check_id')
    .select(['findings.id', 'findings.title', 'findings.severity', 'findings.resolution'])
    .where('checks.run_id', '=', runId)
    .orderBy('findings.serial')
    .execute()
