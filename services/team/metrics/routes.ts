// Answers a project's metrics, and keeps the reports that were made of them.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { METRICS_PERIODS, REPORT_FORMATS, REPORT_KINDS, USUAL_PERIOD } from '../../../common/metrics'
import { nameSlug } from '../../../common/texts'
import type { MetricsReport } from '../../../main/pipeline/records'
import { type House, newId } from '../../house'
import { answer } from '../../http/answers'
import { queryNumber, readBody } from '../../http/body'
import type { App, Caller, Request } from '../../http/caller'
import { notFound } from '../../http/refusal'
import { projectFor } from '../../pipeline/store'
import type { Db } from '../../storage/records'
import type { TeamTables } from '../tables'
import { csvOf } from './csv'
import { deliveryOf, figuresOf } from './metrics'
import { contentOf, type ReportContent, TITLES } from './report-content'

const REPORTS_WITH_METRICS = 10

const Period = z.enum(METRICS_PERIODS).catch(USUAL_PERIOD)
const NewReport = z.object({
  kind: z.enum(REPORT_KINDS),
  format: z.enum(REPORT_FORMATS),
  period: Period,
  agent: z.string().max(80).nullish(),
})
/** What is kept of each is text. */
const FORMATS = {
  pdf: {
    // The fonts of a PDF are large, and few ever make one.
    write: async (content: ReportContent) =>
      (await (await import('./pdf')).pdfOf(content)).toString('base64'),
    // The oldest were text themselves.
    read: (kept: string) => Buffer.from(kept, kept.startsWith('%PDF') ? 'latin1' : 'base64'),
    type: 'application/pdf',
  },
  csv: { write: csvOf, read: (kept: string) => kept, type: 'text/csv; charset=utf-8' },
} as const

export function metricsRoutes(app: App, house: House): void {
  const { db } = house
  const project = (c: Request) => projectFor(db, c.get('caller'), c.req.param('id') ?? '')

  app.get('/projects/:id/metrics', async c => {
    const of = await project(c)
    const period = Period.parse(c.req.query('period'))
    const { recorded: _, ...figures } = await figuresOf(house, of, period, c.req.query('agent') || null)
    return answer(c, {
      ...figures,
      delivery: await deliveryOf(db, of),
      reports: await reportsOf(db, of.id, REPORTS_WITH_METRICS),
    })
  })

  app.get('/projects/:id/metrics/reports', async c => {
    const { id } = await project(c)
    return answer(c, await reportsOf(db, id, queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })))
  })

  app.post('/projects/:id/metrics/reports', async c => {
    const of = await project(c)
    const { kind, format, period, agent } = await readBody(c, NewReport)
    const figures = await figuresOf(house, of, period, agent || null)
    const at = house.now().toISOString()
    const row = await db
      .insertInto('reports')
      .values({
        id: newId('rep'),
        project_id: of.id,
        kind,
        format,
        title: TITLES[kind],
        from_at: figures.from,
        to_at: figures.to,
        file_name: `${nameSlug(of.name, 'project')}-${kind.replaceAll('_', '-')}-${at.slice(0, 10)}.${format}`,
        content: await FORMATS[format].write(contentOf(kind, of.name, figures)),
        created_at: at,
      })
      .returningAll()
      .executeTakeFirstOrThrow()
    return answer(c, reportRecord(row), 201)
  })

  app.get('/projects/:id/metrics/reports/:report', async c =>
    answer(c, reportRecord(await reportFor(db, c.get('caller'), c.req.param()))),
  )

  app.get('/projects/:id/metrics/reports/:report/content', async c => {
    const { content, format } = await reportFor(db, c.get('caller'), c.req.param())
    const { read, type } = FORMATS[format]
    return c.body(read(content), 200, {
      'content-type': type,
      'content-disposition': 'attachment',
      'x-content-type-options': 'nosniff',
    })
  })
}

async function reportFor(db: Db, caller: Caller, { id, report }: { id: string; report: string }) {
  const project = await projectFor(db, caller, id)
  const row = await db
    .selectFrom('reports')
    .selectAll()
    .where('id', '=', report)
    .where('project_id', '=', project.id)
    .executeTakeFirst()
  if (!row) throw notFound('report')
  return row
}

async function reportsOf(db: Db, projectId: string, limit: number): Promise<MetricsReport[]> {
  const rows = await db
    .selectFrom('reports')
    .select(['id', 'kind', 'format', 'title', 'from_at', 'to_at', 'file_name', 'created_at'])
    .where('project_id', '=', projectId)
    .orderBy('serial', 'desc')
    .limit(limit)
    .execute()
  return rows.map(reportRecord)
}

const reportRecord = (
  row: Omit<Selectable<TeamTables['reports']>, 'content' | 'serial' | 'project_id'>,
): MetricsReport => ({
  id: row.id,
  kind: row.kind,
  title: row.title,
  status: 'ready',
  format: row.format,
  from: row.from_at,
  to: row.to_at,
  summary: null,
  schedule: null,
  createdAt: row.created_at,
  fileName: row.file_name,
})
