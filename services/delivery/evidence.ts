// What testing and validation found in a run, for the rules that decide how its stage goes on.

import type { Evidence } from '../pipeline/rules/gates'
import type { Db } from '../storage/records'
import { skippedFixes } from './fix-tasks'

export async function evidenceOf(db: Db, runId: string) {
  const scenarios = await db
    .selectFrom('scenarios')
    .select('id')
    .where('run_id', '=', runId)
    .where('status', '=', 'failed')
    .execute()
  // Reads the verified checks too, since both the total and the unverified ones are counted from
  // these rows.
  const requirements = await db
    .selectFrom('requirement_checks')
    .select('verified')
    .where('run_id', '=', runId)
    .execute()
  const isSkipped = await skippedFixes(db, runId)
  const findings = await findingsOfRun(db, runId)
  // Checks with `verified` of 1, 0 and 1 give 3 requirements, 1 of them unverified. A run without
  // checks gives 0 and 0, so only the total tells it from a run with everything verified.
  return {
    findings: findings.map(finding => ({ ...finding, isSkipped: isSkipped(finding) })),
    failedScenarios: scenarios.length,
    requirements: requirements.length,
    unverifiedRequirements: requirements.filter(({ verified }) => !verified).length,
  } satisfies Evidence
}

/**
 * A finding knows its check but not its run, hence the join.
 */
export const findingsOfRun = (db: Db, runId: string) =>
  db
    .selectFrom('findings')
    .innerJoin('checks', 'checks.id', 'findings.check_id')
    .select(['findings.id', 'findings.title', 'findings.severity', 'findings.resolution', 'findings.rule'])
    .where('checks.run_id', '=', runId)
    .orderBy('findings.serial')
    .execute()
