/** What a line says of a report: what it is about, and when it is made. */
import type { MetricsReport } from '../../../../main/pipeline/records'
import { formatDate } from '../../../ui/format'

const SCHEDULE = { weekly: 'Mondays', monthly: 'monthly' }
const MONTH = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric' })

export const reportMeta = ({
  from,
  to,
  summary,
  schedule,
}: Pick<MetricsReport, 'from' | 'to' | 'summary' | 'schedule'>) =>
  (summary || rangeOf(new Date(from), new Date(to))) + (schedule ? ` · scheduled, ${SCHEDULE[schedule]}` : '')

/** "March 2026" for a whole month, else "Mar 3 – Mar 9". The end is not part of it. */
function rangeOf(from: Date, end: Date) {
  const last = new Date(end.getTime() - 1)
  const sameMonth = from.getMonth() === last.getMonth() && from.getFullYear() === last.getFullYear()
  if (sameMonth && from.getDate() === 1 && end.getDate() === 1) return MONTH.format(from)
  return `${formatDate(from.toISOString())} – ${formatDate(last.toISOString())}`
}

/** What its button does, or why it can't. */
export function downloadWords({ status, title }: MetricsReport, disabled: string | null) {
  if (status === 'queued') return 'Still being generated'
  if (status === 'failed') return 'This report couldn’t be generated'
  return disabled ?? `Download ${title}`
}
