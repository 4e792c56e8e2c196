// What metrics and reports can be asked for.

export const METRICS_PERIODS = ['24h', '7d', '14d', '30d'] as const
export type MetricsPeriod = (typeof METRICS_PERIODS)[number]
export const USUAL_PERIOD = '14d' satisfies MetricsPeriod

export const REPORT_KINDS = ['performance', 'cost_by_agent', 'failures', 'interventions'] as const
export type ReportKind = (typeof REPORT_KINDS)[number]

export const REPORT_FORMATS = ['pdf', 'csv'] as const
export type ReportFormat = (typeof REPORT_FORMATS)[number]

/** Spreadsheets calculate what begins like a formula, and some of these texts come from outside. */
export function csvCell(cell: string | number | null): string {
  if (typeof cell !== 'string') return String(cell ?? '')
  const text = /^[=+\-@\t\r]/.test(cell) ? `'${cell}` : cell
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
