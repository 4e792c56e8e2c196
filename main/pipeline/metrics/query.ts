// Reads what a screen asks of the metrics. Whatever can't be asked for is replaced by the usual value.

import { METRICS_PERIODS, REPORT_FORMATS, REPORT_KINDS, USUAL_PERIOD } from '../../../common/metrics'
import type { MetricsPeriod, ReportFormat, ReportKind } from '../records'

export interface MetricsQuery {
  period: MetricsPeriod
  /** Null: all agents. */
  agent: string | null
}

export interface ReportRequest extends MetricsQuery {
  kind: ReportKind
  format: ReportFormat
}

/** What has arrived for a record of this form: any field may be missing, or have another type. */
type Unchecked<T> = { [K in keyof T]?: unknown } | null | undefined

export const cleanQuery = (query: Unchecked<MetricsQuery>): MetricsQuery => ({
  period: oneOf(METRICS_PERIODS, query?.period, USUAL_PERIOD),
  agent: typeof query?.agent === 'string' && /^[\w.-]{1,40}$/.test(query.agent) ? query.agent : null,
})

export const cleanReport = (request: Unchecked<ReportRequest>): ReportRequest => ({
  kind: oneOf(REPORT_KINDS, request?.kind, 'performance'),
  format: oneOf(REPORT_FORMATS, request?.format, 'pdf'),
  ...cleanQuery(request),
})

const oneOf = <T>(allowed: readonly T[], value: unknown, usual: T): T =>
  allowed.find(each => each === value) ?? usual
