// Answers the screens about a project's metrics and reports, and saves them to files. The pipeline service works them out.

import { nameSlug } from '../../../common/texts'
import { handle, listen } from '../../core/bridge/handlers'
import { MetricsChannels } from '../../core/bridge/metrics'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { call, getProject, idempotent, isMissingRoute, path, streamBytes } from '../../session'
import type { ShellWindow } from '../../shell/types'
import { safeName } from '../files/names'
import { saveAs } from '../files/save'
import type { AgentMetrics, MetricsReport } from '../records'
import { addActivity, flushActivity } from '../usage/activity'
import { metricsCsv } from './csv'
import { cleanQuery, cleanReport, type MetricsQuery } from './query'

/**
 * What a screen sends is brought into form here or in cleanReport before it is used. Channels that
 * may open a save dialog also hand on the window that asked.
 */
export function registerMetricsHandlers(): void {
  handle(MetricsChannels.get, (_, id, query) => metricsOf(String(id), cleanQuery(query)))
  handle(MetricsChannels.listReports, (_, id) =>
    orUnsupported(call<MetricsReport[]>('GET', path`/projects/${id}/metrics/reports?limit=100`)),
  )
  handle(MetricsChannels.generateReport, (from, id, input) => generateReport(from, String(id), input))
  handle(MetricsChannels.downloadReport, (from, id, report) =>
    downloadReport(from, String(id), String(report)),
  )
  handle(MetricsChannels.exportCsv, (from, id, query) => exportCsv(from, String(id), cleanQuery(query)))
  // Only listened to: the screen gets no answer to its activity.
  listen(MetricsChannels.activity, (_, ...report) => addActivity(...report))
  // The flush is started but not awaited, so quitting doesn't wait for it.
  shell().app.on('before-quit', () => void flushActivity())
}

/** Words the failure when the service is too old to have metrics. */
async function orUnsupported<T>(request: Promise<Result<T>>): Promise<Result<T>> {
  // Only a missing route is reworded. Other failures, such as an unknown report, pass through
  // unchanged.
  const answer = await request
  return isMissingRoute(answer)
    ? fail('metrics_unsupported', 'The Pipeline API doesn’t serve diviz uzaduza yet.')
    : answer
}

function metricsOf(id: string, { period, agent }: MetricsQuery): Promise<Result<AgentMetrics>> {
  const route = path`/projects/${id}/metrics`
  // Spreading null adds nothing, so for all agents the parameter is left out: { period: '7d',
  // agent: null } gives "period=7d".
  const query = new URLSearchParams({ period, ...(agent && { agent }) })
  return orUnsupported(call('GET', `${route}?${query}`))
}

/** Has a report made, and saves it right away when it is ready at once. `over` is the window for the dialog. */
async function generateReport(over: ShellWindow, id: string, input: Parameters<typeof cleanReport>[0]) {
  const route = path`/projects/${id}/metrics/reports`
  const report = await orUnsupported(call<MetricsReport>('POST', route, cleanReport(input), idempotent()))
  if (!report.ok) return report
  // Null has two meanings for the screen: the report wasn't ready, so no dialog was opened, or the
  // user closed the dialog.
  const saved = report.data.status === 'ready' ? await saveReport(over, id, report.data) : ok(null)
  // When saving fails, that failure is the whole answer.
  return saved.ok ? ok({ report: report.data, saved: saved.data }) : saved
}

/**
 * Asks the service for the report anew, because its status may have changed since the screen
 * listed it.
 */
async function downloadReport(over: ShellWindow, id: string, reportId: string) {
  const report = await orUnsupported(
    call<MetricsReport>('GET', path`/projects/${id}/metrics/reports/${reportId}`),
  )
  if (!report.ok) return report
  if (report.data.status === 'ready') return saveReport(over, id, report.data)
  // Any status besides "ready" and "failed" counts as still being generated.
  const hasFailed = report.data.status === 'failed'
  const message = hasFailed ? 'This report couldn’t be generated.' : 'This report is still being generated.'
  return fail('report_not_ready', message)
}

function saveReport(over: ShellWindow, projectId: string, report: MetricsReport) {
  const name = reportFileName(report)
  // The content is passed as a function, so the request for it begins when saveAs calls that
  // function.
  return saveAs(over, { title: `Save ${name}`, name }, () =>
    streamBytes(path`/projects/${projectId}/metrics/reports/${report.id}/content`),
  )
}

/**
 * Prefers the name that the service gives, reduced by safeName: "../r.pdf" becomes "r.pdf".
 * Without one, the name is built from the title and the first ten characters of the start, as in
 * "cost-by-agent-2025-03-01.pdf".
 */
export function reportFileName({
  fileName,
  title,
  from,
  format,
}: Pick<MetricsReport, 'title' | 'from' | 'format'> & { fileName?: string | null }): string {
  return safeName(fileName ?? '', `${nameSlug(title, 'project')}-${from.slice(0, 10)}.${format}`)
}

async function exportCsv(over: ShellWindow, id: string, query: MetricsQuery) {
  // Both are asked for at the same time. Only the metrics are essential: without the project, the
  // file is still made, under the name "project".
  const [metrics, project] = await Promise.all([metricsOf(id, query), getProject(id)])
  if (!metrics.ok) return metrics
  const projectName = project.ok ? project.data.name : 'project'
  // This is the date in UTC, which around midnight may differ from the user's.
  const today = new Date().toISOString().slice(0, 10)
  const name = `${nameSlug(projectName, 'project')}-agent-metrics-${query.period}-${today}.csv`
  // The metrics were fetched before the dialog opens, so the table holds the figures of that
  // moment, however long the user takes.
  return saveAs(over, { title: 'Export diviz uzaduza', name }, async () =>
    ok(metricsCsv(metrics.data, projectName)),
  )
}
