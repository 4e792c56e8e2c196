// The checks of a run and what they found. Findings outlive their run: newer runs resolve them, nothing deletes them.

import type { Selectable, Updateable } from 'kysely'
import { z } from 'zod'
import { isCanceledInWords, isSupersededInWords } from '../../common/older-words'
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

const Text = z.string().nullish()
const Duration = Amount.nullish()
const NewCheck = z.object({
  toolId: z.string().min(1),
  name: z.string().min(1),
  status: z.enum(['queued', 'running']).default('queued'),
})
const CheckChange = z.object({
  status: z.enum(CHECK_STATUSES).optional(),
  summary: Text,
  durationMs: Duration,
  canceled: z.boolean().optional(),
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
const Resolved = z.object({
  resolution: z.enum(['open', 'fixed', 'dismissed']),
  resolutionReason: Text,
  superseded: z.boolean().optional(),
})
const Dismissed = z.object({ reason: Text })

export function checkRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/runs/:id/checks', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    const rows = await withCounts(db).where('run_id', '=', run.id).orderBy('serial').execute()
    return answer(c, rows.map(checkRecord))
  })

  app.post('/runs/:id/checks', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { toolId, name, status } = await readBody(c, NewCheck)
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
    const isCanceled = canceled ?? isCanceledInWords({ status: status ?? '', summary: summary ?? null })
    return changeCheck(c.get('caller'), c.req.param('id'), {
      ...(status && { status, canceled: isCanceled ? 1 : 0 }),
      ...(summary !== undefined && { summary }),
      ...(durationMs !== undefined && { duration_ms: durationMs }),
    }).then(check => answer(c, check))
  })

  // The next attempt finds the earlier findings and says which of them are still there.
  app.post('/checks/:id/rerun', allowed('canApproveDocuments'), async c =>
    answer(
      c,
      await changeCheck(c.get('caller'), c.req.param('id'), { status: 'queued', summary: null, canceled: 0 }),
    ),
  )

  async function changeCheck(caller: Caller, id: string, change: Updateable<DeliveryTables['checks']>) {
    await checkFor(db, caller, id)
    await asDriver(house, caller, tx =>
      tx
        .updateTable('checks')
        .set({ id, ...change })
        .where('id', '=', id)
        .execute(),
    )
    return checkFor(db, caller, id)
  }

  app.get('/checks/:id/findings', async c => {
    const check = await checkFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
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
    // One at a time keeps their order whatever the database does with a long list.
    const rows = await asDriver(house, caller, async tx => {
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
            ...OPEN,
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
    const { resolution, resolutionReason = null, superseded } = await readBody(c, Resolved)
    const isSuperseded = superseded ?? isSupersededInWords(resolutionReason)
    const how = { resolution, reason: resolutionReason, memberId: null, isSuperseded }
    return answer(c, await resolve(c.get('caller'), c.req.param('id'), how))
  })

  app.post('/findings/:id/dismiss', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const { reason } = await readBody(c, Dismissed)
    const how = { resolution: 'dismissed', reason: reason ?? null, memberId: caller.memberId } as const
    return answer(c, await resolve(caller, c.req.param('id'), how))
  })

  app.post('/findings/:id/fix-task', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const finding = await findingFor(db, caller, c.req.param('id'))
    // Two requests at once must not make two tasks, nor two phases to put them in.
    const [task] = await inProject(house, caller, finding.projectId, tx =>
      fixTasksFor(tx, finding.projectId, [finding]),
    )
    return answer(c, task && taskRecord(task), 201)
  })

  async function resolve(
    caller: Caller,
    id: string,
    { resolution, reason, memberId, isSuperseded = false }: Resolving,
  ): Promise<FindingRecord> {
    if (resolution === 'dismissed' && !reason?.trim()) {
      throw new Refusal('validation_failed', 'Say why the finding is dismissed.')
    }
    await findingFor(db, caller, id)
    const change =
      resolution === 'open'
        ? OPEN
        : {
            resolution,
            resolution_reason: reason,
            resolved_by: memberId,
            resolved_at: house.now().toISOString(),
            superseded: isSuperseded ? (1 as const) : (0 as const),
          }
    const row = await asDriver(house, caller, tx =>
      tx.updateTable('findings').set(change).where('id', '=', id).returningAll().executeTakeFirstOrThrow(),
    )
    return findingRecord(row)
  }
}

const OPEN = {
  resolution: 'open',
  resolution_reason: null,
  resolved_by: null,
  resolved_at: null,
  superseded: 0,
} as const

interface Resolving {
  resolution: Resolution
  reason: string | null
  memberId: string | null
  isSuperseded?: boolean
}

const withCounts = (db: Db) =>
  db
    .selectFrom('checks')
    .selectAll('checks')
    .select(query =>
      query
        .selectFrom('findings')
        .select(found => found.fn.countAll<number>().as('count'))
        .whereRef('findings.check_id', '=', 'checks.id')
        .as('finding_count'),
    )

async function checkFor(db: Db, caller: Caller, id: string): Promise<RunCheck> {
  const row = await withCounts(db).where('checks.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('check')
  await runFor(db, caller, row.run_id)
  return checkRecord(row)
}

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
