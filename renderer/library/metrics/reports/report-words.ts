/** The texts about a report in a list. */
import type { MetricsReport } from '../../../../main/pipeline/records'
import { formatDate } from '../../../ui/format'

const SCHEDULE = { weekly: 'Mondays', monthly: 'monthly' }
const MONTH = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric' })

type ReportMeta = Pick<MetricsReport, 'from' | 'to' | 'summary' | 'schedule'>

/** What the report is about, and when it is made: "March 2026 · scheduled, monthly" */
export function reportMeta({ from, to, summary, schedule }: ReportMeta): string {
  const subject = summary || rangeOf(new Date(from), new Date(to))
  return schedule ? `${subject} · scheduled, ${SCHEDULE[schedule]}` : subject
}

/** "March 2026" for a whole month, else "Mar 3 – Mar 9". `end` is the first moment that doesn't belong to the range. */
function rangeOf(from: Date, end: Date) {
  const last = new Date(end.getTime() - 1)
  const isOneMonth = from.getMonth() === last.getMonth() && from.getFullYear() === last.getFullYear()
  if (isOneMonth && from.getDate() === 1 && end.getDate() === 1) return MONTH.format(from)
  return `${formatDate(from.toISOString())} – ${formatDate(last.toISOString())}`
}

/** What the report's button does, or why it can't do that now. */
export function downloadWords({ status, title }: MetricsReport, disabled: string | null) {
  if (status === 'queued') return 'Still being generated'
  if (status === 'failed') return 'This report couldn’t be generated'
  return disabled ?? `Download ${title}`
}
