// What testing and validation found in a run, for the rules that decide how its stage goes on.

import type { Evidence } from '../pipeline/rules/gates'
import type { Db } from '../storage/records'

export async function evidenceOf(db: Db, runId: string): Promise<Evidence> {
  const scenarios = await db
    .selectFrom('scenarios')
    .select('id')
    .where('run_id', '=', runId)
    .where('status', '=', 'failed')
    .execute()
  const requirements = await db
    .selectFrom('requirement_checks')
    .select('verified')
    .where('run_id', '=', runId)
    .execute()
  return {
    findings: await findingsOfRun(db, runId),
    failedScenarios: scenarios.length,
    requirements: requirements.length,
    unverifiedRequirements: requirements.filter(({ verified }) => !verified).length,
  }
}

export const findingsOfRun = (db: Db, runId: string) =>
  db
    .selectFrom('findings')
    .innerJoin('checks', 'checks.id', 'findings.check_id')
    .select(['findings.id', 'findings.title', 'findings.severity', 'findings.resolution', 'findings.rule'])
    .where('checks.run_id', '=', runId)
    .orderBy('findings.serial')
    .execute()
