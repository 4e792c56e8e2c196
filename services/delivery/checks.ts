// The routes of checks, as tests and scans, and of their findings. Findings outlive their run: newer runs
// resolve them, and nothing deletes them. `asDriver` refuses what a computer reports from which another one has taken
// the run over.

import type { Selectable, Updateable } from 'kysely'
import { z } from 'zod'
import { CHECK_STATUSES, SEVERITIES } from '../../common/runs'
import type { RunCheck } from '../../main/session/records'
import type { FindingRecord, Resolution } from '../../main/stages/common/records'
import { type House, newId } from '../house'
import { answer, answerPage } from '../http/answers'
import { Amount, queryCursor, queryNumber, readBody, Whole } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { asDriver, inProject, runFor } from '../pipeline/store'
import type { Db } from '../storage/records'
import { fixTasksFor, taskRecord } from './fix-tasks'
import type { DeliveryTables } from './tables'

/**
 * In a change, a missing text leaves the column alone and null clears it. In a new finding both
 * are stored as null.
 */
const Text = z.string().nullish()
const Duration = Amount.nullish()
/**
 * A check can only begin as queued or running. Its result comes later, as a change.
 */
const NewCheck = z.object({
  toolId: z.string().min(1),
  name: z.string().min(1),
  status: z.enum(['queued', 'running']).default('queued'),
})
/**
 * `canceled` takes effect only together with a status. A status without it stores false, so a
 * check that goes on loses the mark.
 */
const CheckChange = z.object({
  status: z.enum(CHECK_STATUSES).optional(),
  summary: Text,
  durationMs: Duration,
  canceled: z.boolean().default(false),
})
const NewFindings = z.object({
  findings: z.array(
    z.object({
      severity: z.enum(SEVERITIES),
      title: z.string().min(1),
      file: Text,
      line: Whole.min(1).nullish(),
      rule: Text,
      snippet: Text,
      fixHint: Text,
    }),
  ),
})
/**
 * The resolution is required, as each change replaces the whole decision: a reason that is left
 * out becomes null and doesn't keep its old value.
 */
const FindingChange = z.object({
  resolution: z.enum(['open', 'fixed', 'dismissed']),
  resolutionReason: Text,
  superseded: z.boolean().default(false),
})
/**
 * The reason may be missing here, so that `resolveFinding` refuses it with the same message as a
 * blank one.
 */
const Dismissal = z.object({ reason: Text })

/**
 * Reading takes access to the run, by way of `runFor`. Each route that writes also asks for
 * `canApproveDocuments`. What is reported about checks and findings is stored through `asDriver`,
 * whereas a fix task belongs to the project and goes through `inProject`.
 */
export function checkRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/runs/:id/checks', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    const rows = await checksWithCounts(db).where('run_id', '=', run.id).orderBy('serial').execute()
    return answer(c, rows.map(checkRecord))
  })

  app.post('/runs/:id/checks', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { toolId, name, status } = await readBody(c, NewCheck)
    // Made here and not by the database, so that the stored check can be read back by it, together
    // with its count of findings.
    const id = newId('check')
    await asDriver(house, caller, tx =>
      tx
        .insertInto('checks')
        .values({
          id,
          run_id: run.id,
          tool_id: toolId,
          name,
          status,
          summary: null,
          duration_ms: null,
          canceled: 0,
        })
        .execute(),
    )
    return answer(c, await checkFor(db, caller, id), 201)
  })

  app.patch('/checks/:id', allowed('canApproveDocuments'), async c => {
    const { status, summary, durationMs, canceled } = await readBody(c, CheckChange)
    // Only what was sent becomes a column to set. `{ summary: null }` clears the summary and
    // nothing else, and `{}` gives an empty change, which `changeCheck` can handle.
    const check = await changeCheck(house, c.get('caller'), c.req.param('id'), {
      ...(status && { status, canceled: canceled ? 1 : 0 }),
      ...(summary !== undefined && { summary }),
      ...(durationMs !== undefined && { duration_ms: durationMs }),
    })
    return answer(c, check)
  })

  // The earlier findings stay: the next attempt says which of them are still there.
  app.post('/checks/:id/rerun', allowed('canApproveDocuments'), async c => {
    const restarted = { status: 'queued', summary: null, canceled: 0 } as const
    return answer(c, await changeCheck(house, c.get('caller'), c.req.param('id'), restarted))
  })

  app.get('/checks/:id/findings', async c => {
    const check = await checkFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    // Reads one row more than the page holds, which shows whether another page follows. With 250
    // findings and a limit of 100, the queries find 101, 101 and 50 rows. Serials only grow, so
    // findings added meanwhile come after the cursor and shift no page.
    const rows = await db
      .selectFrom('findings')
      .selectAll()
      .where('check_id', '=', check.id)
      .where('serial', '>', queryCursor(c) ?? 0)
      .orderBy('serial')
      .limit(limit + 1)
      .execute()
    return answerPage(c, rows, limit, 'serial', findingRecord)
  })

  app.post('/checks/:id/findings', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const check = await checkFor(db, caller, c.req.param('id'))
    const { findings } = await readBody(c, NewFindings)
    const rows = await asDriver(house, caller, async tx => {
      // One by one, so that their numbers are in the order of the list, whatever the
      // database does with many rows at once.
      const stored: FindingRow[] = []
      for (const finding of findings) {
        const row = await tx
          .insertInto('findings')
          .values({
            id: newId('finding'),
            check_id: check.id,
            severity: finding.severity,
            title: finding.title,
            file: finding.file ?? null,
            line: finding.line ?? null,
            rule: finding.rule ?? null,
            snippet: finding.snippet ?? null,
            fix_hint: finding.fixHint ?? null,
            ...UNRESOLVED,
          })
          .returningAll()
          .executeTakeFirstOrThrow()
        stored.push(row)
      }
      return stored
    })
    return answer(c, rows.map(findingRecord), 201)
  })

  app.patch('/findings/:id', allowed('canApproveDocuments'), async c => {
    const { resolution, resolutionReason: reason = null, superseded } = await readBody(c, FindingChange)
    // No member is noted, whoever sends the request: this route is for what the application
    // decides. A dismissal by a person has its own route below.
    const decision = { resolution, reason, memberId: null, isSuperseded: superseded }
    return answer(c, await resolveFinding(house, c.get('caller'), c.req.param('id'), decision))
  })

  app.post('/findings/:id/dismiss', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const { reason } = await readBody(c, Dismissal)
    const decision = { resolution: 'dismissed', reason: reason ?? null, memberId: caller.memberId } as const
    return answer(c, await resolveFinding(house, caller, c.req.param('id'), decision))
  })

  app.post('/findings/:id/fix-task', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    // Besides refusing people from other workspaces, this finds the project, which a finding
    // doesn't name itself.
    const finding = await findingFor(db, caller, c.req.param('id'))
    // Two requests at once must not make two tasks, nor two phases to put them in.
    const [task] = await inProject(house, caller, finding.projectId, tx =>
      fixTasksFor(tx, finding.projectId, [finding]),
    )
    return answer(c, task && taskRecord(task), 201)
  })
}

/**
 * Both a reported change and a rerun end here. The check is read before the update for the sake of
 * access, and again after it, so that the answer has the stored values and the current count of
 * findings.
 */
async function changeCheck(
  house: House,
  caller: Caller,
  id: string,
  change: Updateable<DeliveryTables['checks']>,
): Promise<RunCheck> {
  // Throws when the check belongs to another workspace.
  await checkFor(house.db, caller, id)
  await asDriver(house, caller, tx =>
    tx
      .updateTable('checks')
      // The id stays as it is. It is there for an empty change: an update needs a column.
      .set({ id, ...change })
      .where('id', '=', id)
      .execute(),
  )
  return checkFor(house.db, caller, id)
}

/**
 * The one place where a decision is stored, so that the rule about reasons holds for both routes.
 * Only a dismissal needs a reason; "fixed" may come without one.
 */
async function resolveFinding(
  house: House,
  caller: Caller,
  id: string,
  { resolution, reason, memberId, isSuperseded = false }: Decision,
): Promise<FindingRecord> {
  if (resolution === 'dismissed' && !reason?.trim()) {
    throw new Refusal('validation_failed', 'Say why the finding is dismissed.')
  }
  // Throws when the finding belongs to another workspace.
  await findingFor(house.db, caller, id)

  const resolved = {
    resolution,
    resolution_reason: reason,
    resolved_by: memberId,
    resolved_at: house.now().toISOString(),
    superseded: isSuperseded ? (1 as const) : (0 as const),
  }
  // For "open" the whole decision is dropped, including a reason or a mark as superseded that came
  // with it. `UNRESOLVED` is declared further down, which works because this runs only when a
  // request arrives, after the module has loaded.
  const row = await asDriver(house, caller, tx =>
    tx
      .updateTable('findings')
      .set(resolution === 'open' ? UNRESOLVED : resolved)
      .where('id', '=', id)
      .returningAll()
      .executeTakeFirstOrThrow(),
  )
  return findingRecord(row)
}

/** The columns of a finding that nobody has resolved. */
const UNRESOLVED = {
  resolution: 'open',
  resolution_reason: null,
  resolved_by: null,
  resolved_at: null,
  superseded: 0,
} as const

/** What somebody has decided about a finding. */
interface Decision {
  resolution: Resolution
  /**
   * Needs more than spaces for a dismissal. It is kept for "fixed" as well, and ignored for
   * "open".
   */
  reason: string | null
  /** The member who has decided. Null: the application did, as after a newer run. */
  memberId: string | null
  /** A newer run has closed the finding, without anybody's decision. */
  isSuperseded?: boolean
}

/**
 * Answers an unfinished query, to which the callers add their conditions and order. The count is a
 * subquery and not a join, so a check without findings keeps its row, with 0. Resolved findings
 * count too.
 */
const checksWithCounts = (db: Db) =>
  db
    .selectFrom('checks')
    .selectAll('checks')
    .select(query =>
      query
        .selectFrom('findings')
        .select(findings => findings.fn.countAll<number>().as('count'))
        .whereRef('findings.check_id', '=', 'checks.id')
        .as('finding_count'),
    )

/**
 * A check doesn't know its workspace, so its row is read first and then the access to its run is
 * tested. Nothing of the row is answered before that.
 */
async function checkFor(db: Db, caller: Caller, id: string): Promise<RunCheck> {
  const row = await checksWithCounts(db).where('checks.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('check')
  // Throws when the run belongs to another workspace.
  await runFor(db, caller, row.run_id)
  return checkRecord(row)
}

/**
 * Goes from the finding to its check, from there to the run, and takes the project from the run.
 * An unknown id and a run that the caller may not see both end in an error.
 */
async function findingFor(db: Db, caller: Caller, id: string) {
  const row = await db
    .selectFrom('findings')
    .innerJoin('checks', 'checks.id', 'findings.check_id')
    .select(['findings.id', 'findings.title', 'checks.run_id'])
    .where('findings.id', '=', id)
    .executeTakeFirst()
  if (!row) throw notFound('finding')
  const run = await runFor(db, caller, row.run_id)
  return { id: row.id, title: row.title, projectId: run.project_id }
}

type FindingRow = Selectable<DeliveryTables['findings']>

/**
 * The database holds `canceled` as 0 or 1. The count is typed as nullable because it comes from a
 * subquery, hence the fallback to 0.
 */
const checkRecord = (
  row: Selectable<DeliveryTables['checks']> & { finding_count: number | null },
): RunCheck => ({
  id: row.id,
  name: row.name,
  toolId: row.tool_id,
  status: row.status,
  summary: row.summary,
  findingCount: row.finding_count ?? 0,
  durationMs: row.duration_ms,
  canceled: row.canceled === 1,
})

/**
 * `autoDismissed` isn't stored but derived: the finding is dismissed and no member is noted. One
 * that is "fixed" without a member is therefore not marked.
 */
const findingRecord = (row: FindingRow): FindingRecord => ({
  id: row.id,
  severity: row.severity,
  title: row.title,
  file: row.file,
  line: row.line,
  rule: row.rule,
  snippet: row.snippet,
  fixHint: row.fix_hint,
  resolution: row.resolution,
  resolutionReason: row.resolution_reason,
  resolvedBy: row.resolved_by,
  resolvedAt: row.resolved_at,
  autoDismissed: row.resolution === 'dismissed' && row.resolved_by === null,
  superseded: row.superseded === 1,
})
