// The routes of validation: the scenarios that it has walked through in the running product,
// and the requirements that they prove. `asDriver` refuses them from a computer whose run another one has taken over.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import type { RequirementCheck, ScenarioRecord } from '../../main/stages/common/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { Amount, readBody } from '../http/body'
import { type App, allowed } from '../http/caller'
import { asDriver, runFor } from '../pipeline/store'
import type { Db } from '../storage/records'
import type { DeliveryTables } from './tables'

/**
 * `key` identifies a scenario within its run: reporting it again updates the same row.
 */
const Scenarios = z.object({
  scenarios: z.array(
    z.object({
      key: z.string().min(1),
      feature: z.string(),
      name: z.string(),
      status: z.enum(['passed', 'flaky', 'failed']),
      passedOnRetry: z.boolean().default(false),
      durationMs: Amount.nullish(),
      error: z.string().nullish(),
    }),
  ),
})
/**
 * `evidenceScenarioIds` takes the ids of stored scenarios, not their keys. The answer to posting
 * scenarios contains these ids, so scenarios are reported first. The ids are stored as given,
 * without looking them up.
 */
const Requirements = z.object({
  requirementChecks: z.array(
    z.object({
      requirementId: z.string().min(1),
      requirementText: z.string(),
      verified: z.boolean(),
      evidenceScenarioIds: z.array(z.string()).default([]),
      note: z.string().nullish(),
    }),
  ),
})

export function validationRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/runs/:id/scenarios', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await scenariosOfRun(db, run.id))
  })

  // A scenario that is reported again keeps its record and its id, since requirements refer to that.
  app.post('/runs/:id/scenarios', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { scenarios } = await readBody(c, Scenarios)
    const rows = await asDriver(house, caller, async tx => {
      const stored: ScenarioRow[] = []
      // Entries are written one after another. If a key occurs twice in a body, the later entry
      // wins in the table, and the answer has an element for each entry, both with the same id.
      for (const { key, ...scenario } of scenarios) {
        // Holds what a new report may replace, and so leaves out id, run and key. Missing values
        // become null on purpose: Kysely skips undefined in an update, so a scenario that failed
        // with an error and now passes without one would keep the old error.
        const result = {
          feature: scenario.feature,
          name: scenario.name,
          status: scenario.status,
          passed_on_retry: scenario.passedOnRetry ? 1 : 0,
          duration_ms: scenario.durationMs ?? null,
          error: scenario.error ?? null,
        } as const
        // The new id is used only if the row is inserted. On a conflict the stored id stays, and
        // `returningAll` answers that one.
        const row = await tx
          .insertInto('scenarios')
          .values({ id: newId('scn'), run_id: run.id, key, ...result })
          .onConflict(conflict => conflict.columns(['run_id', 'key']).doUpdateSet(result))
          .returningAll()
          .executeTakeFirstOrThrow()
        stored.push(row)
      }
      return stored
    })
    // The records come in the order of the body, and the status is 201 even when existing rows
    // were only updated.
    return answer(c, rows.map(scenarioRecord), 201)
  })

  app.get('/runs/:id/requirement-checks', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await requirementsOfRun(db, run.id))
  })

  app.post('/runs/:id/requirement-checks', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { requirementChecks } = await readBody(c, Requirements)
    const rows = await asDriver(house, caller, async tx => {
      const stored: RequirementRow[] = []
      for (const { requirementId, ...requirement } of requirementChecks) {
        // The list of evidence is replaced as a whole, not merged: after `['a', 'b']`, a report
        // with `['b']` leaves only `['b']`. A report without a list stores an empty one.
        const result = {
          requirement_text: requirement.requirementText,
          verified: requirement.verified ? 1 : 0,
          evidence: JSON.stringify(requirement.evidenceScenarioIds),
          note: requirement.note ?? null,
        } as const
        // The conflict is on run and requirement together, so checking a requirement again in
        // another run adds a row and leaves the earlier run's result alone.
        const row = await tx
          .insertInto('requirement_checks')
          .values({ id: newId('req'), run_id: run.id, requirement_id: requirementId, ...result })
          .onConflict(conflict => conflict.columns(['run_id', 'requirement_id']).doUpdateSet(result))
          .returningAll()
          .executeTakeFirstOrThrow()
        stored.push(row)
      }
      return stored
    })
    return answer(c, rows.map(requirementRecord), 201)
  })
}

/**
 * Sorted by `serial`, which an update doesn't touch: a scenario that is reported again keeps its
 * place in the list.
 */
async function scenariosOfRun(db: Db, runId: string): Promise<ScenarioRecord[]> {
  const rows = await db
    .selectFrom('scenarios')
    .selectAll()
    .where('run_id', '=', runId)
    .orderBy('serial')
    .execute()
  return rows.map(scenarioRecord)
}

async function requirementsOfRun(db: Db, runId: string): Promise<RequirementCheck[]> {
  const rows = await db
    .selectFrom('requirement_checks')
    .selectAll()
    .where('run_id', '=', runId)
    .orderBy('serial')
    .execute()
  return rows.map(requirementRecord)
}

type ScenarioRow = Selectable<DeliveryTables['scenarios']>
type RequirementRow = Selectable<DeliveryTables['requirement_checks']>

/**
 * Used for reading and for the answer to a report, so both have the same shape. `serial` and
 * `run_id` stay behind.
 */
const scenarioRecord = (row: ScenarioRow): ScenarioRecord => ({
  id: row.id,
  key: row.key,
  feature: row.feature,
  name: row.name,
  status: row.status,
  passedOnRetry: row.passed_on_retry === 1,
  durationMs: row.duration_ms,
  error: row.error,
})

/**
 * Undoes what the POST did to store a check: 1 becomes true again, and the JSON text a list of
 * ids.
 */
const requirementRecord = (row: RequirementRow): RequirementCheck => ({
  id: row.id,
  requirementId: row.requirement_id,
  requirementText: row.requirement_text,
  verified: row.verified === 1,
  evidenceScenarioIds: JSON.parse(row.evidence),
  note: row.note,
})
