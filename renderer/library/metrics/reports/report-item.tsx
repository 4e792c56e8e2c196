/** One report: what it is about, and a button that saves it. */
import { CalendarClock, Download, FileText, Hand, Receipt, TriangleAlert } from 'lucide-react'
import type { MetricsReport, ReportKind } from '../../../../main/pipeline/records'
import { Button, Icon, type KitIcon } from '../../../ui/kit'
import { downloadWords, reportMeta } from './report-words'
import styles from './reports.module.css'

export interface ReportActions {
  /** What is being done right now: "csv", "generate", or the id of the report that is being saved. */
  busy: string | null
  /** Why nothing can be downloaded now. Null when it can. */
  disabled: string | null
  download: (report: MetricsReport) => void
}

const ICONS: Partial<Record<string, KitIcon>> = {
  performance: CalendarClock,
  cost_by_agent: Receipt,
  failures: TriangleAlert,
  interventions: Hand,
} satisfies Record<ReportKind, KitIcon>

const STATE = { queued: 'Generating…', failed: 'Couldn’t be generated' }

export function ReportItem({ report, actions }: { report: MetricsReport; actions: ReportActions }) {
  const { id, kind, title, status, format } = report
  const words = downloadWords(report, actions.disabled)
  const meta = status === 'ready' ? reportMeta(report) : STATE[status]
  return (
    <li className={styles.report}>
      <span data-tone={kind === 'failures' ? 'warning' : 'muted'} className={styles.icon}>
        <Icon icon={ICONS[kind] ?? FileText} size={16} />
      </span>
      <div className={styles.words}>
        <div title={title} className={styles.title}>
          {title}
        </div>
        <div title={meta} className={styles.meta}>
          {meta}
        </div>
      </div>
      <span className={styles.format}>{format.toUpperCase()}</span>
      <Button
        variant="ghost"
        size="sm"
        icon={Download}
        loading={status === 'queued' || actions.busy === id}
        disabled={status !== 'ready' || actions.disabled !== null}
        title={words}
        aria-label={words}
        onClick={() => actions.download(report)}
      />
    </li>
  )
}
