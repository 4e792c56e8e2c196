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

/** How many reports come along with the metrics. The list of reports has the others. */
const REPORTS_WITH_METRICS = 10

/**
 * A period that is missing or unknown becomes the usual one and isn't refused. This holds for the
 * query of the metrics as well as for the body of a new report, where a wrong `kind` or `format`
 * does fail.
 */
const Period = z.enum(METRICS_PERIODS).catch(USUAL_PERIOD)
const NewReport = z.object({
  kind: z.enum(REPORT_KINDS),
  format: z.enum(REPORT_FORMATS),
  period: Period,
  agent: z.string().max(80).nullish(),
})
/** How a report is made in each format. The database keeps it as text: `read` turns that into what people download. */
const FORMATS = {
  pdf: {
    async write(content: ReportContent) {
      // Loaded only when somebody makes a PDF, since its fonts are large.
      const { pdfOf } = await import('./pdf')
      const pdf = await pdfOf(content)
      // Base64 carries the bytes through a text column unchanged, at the price of a third more
      // room: 30,000 bytes become 40,000 characters.
      return pdf.toString('base64')
    },
    read: (stored: string) => Buffer.from(stored, 'base64'),
    type: 'application/pdf',
  },
  csv: { write: csvOf, read: (stored: string) => stored, type: 'text/csv; charset=utf-8' },
} as const

/**
 * Each route gets its project through `projectFor` with the caller before it reads or writes
 * anything of that project. A new route should do the same, and use the id of the project it got
 * back for its queries.
 */
export function metricsRoutes(app: App, house: House): void {
  const { db } = house
  const projectOf = (c: Request) => projectFor(db, c.get('caller'), c.req.param('id') ?? '')

  app.get('/projects/:id/metrics', async c => {
    const project = await projectOf(c)
    const period = Period.parse(c.req.query('period'))
    // An empty `agent=` in the address means all agents, just like a missing one.
    const agent = c.req.query('agent') || null
    // Takes out the raw rows behind the figures, which serve the tables of reports and would
    // otherwise go along in the answer.
    const { recorded: _, ...figures } = await figuresOf(house, project, period, agent)
    return answer(c, {
      ...figures,
      delivery: await deliveryOf(db, project),
      reports: await reportsOf(db, project.id, REPORTS_WITH_METRICS),
    })
  })

  app.get('/projects/:id/metrics/reports', async c => {
    const { id } = await projectOf(c)
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    return answer(c, await reportsOf(db, id, limit))
  })

  // Computes the figures now and stores the finished file. Turns that arrive later change the
  // metrics, but not a report that was already made.
  app.post('/projects/:id/metrics/reports', async c => {
    const project = await projectOf(c)
    const { kind, format, period, agent } = await readBody(c, NewReport)
    const figures = await figuresOf(house, project, period, agent || null)
    // `figuresOf` has read the clock itself, so this time can be a little later than the period's
    // end in `to_at`.
    const createdAt = house.now().toISOString()
    const projectSlug = nameSlug(project.name, 'project')
    // The file is written while the values are put together, so if that fails, no row is stored.
    // The date in its name is the UTC day: a cost report of the project "shop" is called
    // "shop-cost-by-agent-2030-01-07.csv". `await` serves both formats, as it leaves the plain
    // string of the CSV as it is.
    const row = await db
      .insertInto('reports')
      .values({
        id: newId('rep'),
        project_id: project.id,
        kind,
        format,
        title: TITLES[kind],
        from_at: figures.from,
        to_at: figures.to,
        file_name: `${projectSlug}-${kind.replaceAll('_', '-')}-${createdAt.slice(0, 10)}.${format}`,
        content: await FORMATS[format].write(contentOf(kind, project.name, figures)),
        created_at: createdAt,
      })
      .returningAll()
      .executeTakeFirstOrThrow()
    // Answers the record without the file, which has a route of its own.
    return answer(c, reportRecord(row), 201)
  })

  app.get('/projects/:id/metrics/reports/:report', async c =>
    answer(c, reportRecord(await reportFor(db, c.get('caller'), c.req.param()))),
  )

  app.get('/projects/:id/metrics/reports/:report/content', async c => {
    const { content, format } = await reportFor(db, c.get('caller'), c.req.param())
    const { read, type } = FORMATS[format]
    // The headers make a browser save the file and keep to the given type, without guessing one
    // from the content. The name isn't among them: clients find it as `fileName` in the record.
    return c.body(read(content), 200, {
      'content-type': type,
      'content-disposition': 'attachment',
      'x-content-type-options': 'nosniff',
    })
  })
}

/**
 * Finds a report only within the project of the path. The id of another project's report gets the
 * same "not found" as one that doesn't exist, so the answer doesn't reveal it.
 */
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
  // Names its columns to leave out `content`, so that a list doesn't load up to a hundred whole
  // files. `serial` puts the newest first even when two reports have the same `created_at`.
  const rows = await db
    .selectFrom('reports')
    .select(['id', 'kind', 'format', 'title', 'from_at', 'to_at', 'file_name', 'created_at'])
    .where('project_id', '=', projectId)
    .orderBy('serial', 'desc')
    .limit(limit)
    .execute()
  return rows.map(reportRecord)
}

/** A report is made while its request waits, so each one that is stored is ready. None is made on a schedule. */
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
