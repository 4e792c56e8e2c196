// What metrics can be asked for. A screen that asks for something else gets the ordinary.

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

type Asked<T> = { [K in keyof T]?: unknown } | null | undefined

export const cleanQuery = (asked: Asked<MetricsQuery>): MetricsQuery => ({
  period: oneOf(METRICS_PERIODS, asked?.period, USUAL_PERIOD),
  agent: typeof asked?.agent === 'string' && /^[\w.-]{1,40}$/.test(asked.agent) ? asked.agent : null,
})

export const cleanReport = (asked: Asked<ReportRequest>): ReportRequest => ({
  kind: oneOf(REPORT_KINDS, asked?.kind, 'performance'),
  format: oneOf(REPORT_FORMATS, asked?.format, 'pdf'),
  ...cleanQuery(asked),
})

const oneOf = <T>(allowed: readonly T[], asked: unknown, otherwise: T): T =>
  allowed.find(value => value === asked) ?? otherwise
