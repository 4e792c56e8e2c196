// What metrics can be asked for. A screen that asks for something else gets the ordinary.

import type { MetricsPeriod, ReportFormat, ReportKind } from '../records'

const PERIODS = ['24h', '7d', '14d', '30d'] as const satisfies MetricsPeriod[]
const KINDS = ['performance', 'cost_by_agent', 'failures', 'interventions'] as const satisfies ReportKind[]
const FORMATS = ['pdf', 'csv'] as const satisfies ReportFormat[]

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
  period: oneOf(PERIODS, asked?.period, '14d'),
  agent: typeof asked?.agent === 'string' && /^[\w.-]{1,40}$/.test(asked.agent) ? asked.agent : null,
})

export const cleanReport = (asked: Asked<ReportRequest>): ReportRequest => ({
  kind: oneOf(KINDS, asked?.kind, 'performance'),
  format: oneOf(FORMATS, asked?.format, 'pdf'),
  ...cleanQuery(asked),
})

const oneOf = <T>(allowed: readonly T[], asked: unknown, otherwise: T): T =>
  allowed.find(value => value === asked) ?? otherwise
