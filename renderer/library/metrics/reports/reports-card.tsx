/** The newest reports, and the way to all of them. */
import type { MetricsReport } from '../../../../main/pipeline/records'
import { Button, Card, ChartHead } from '../../../ui/kit'
import { type ReportActions, ReportItem } from './report-item'
import styles from './reports.module.css'

/**
 * Of six reports, the card shows four; the others are in the dialog.
 */
const MAX_REPORTS = 4

interface ReportsCardProps {
  /**
   * Shown in the order given. The card only cuts the list and doesn't sort it, so the newest have
   * to come first.
   */
  reports: readonly MetricsReport[]
  actions: ReportActions
  /** Missing when the service keeps no reports. */
  onViewAll?: () => void
}

/**
 * Without `onViewAll` the link is left out, which is how the screen hides it when metrics are
 * unsupported.
 */
export const ReportsCard = ({ reports, actions, onViewAll }: ReportsCardProps) => (
  <Card aria-label="Reports" className={styles.card}>
    <div className={styles.head}>
      <ChartHead title="Reports" />
      {onViewAll && (
        <Button variant="link" onClick={onViewAll}>
          View all
        </Button>
      )}
    </div>
    {reports.length ? (
      <ul className={styles.newest}>
        {reports.slice(0, MAX_REPORTS).map(report => (
          <ReportItem key={report.id} report={report} actions={actions} />
        ))}
      </ul>
    ) : (
      <p className={styles.none}>No reports yet. Generate report makes one for the period on screen.</p>
    )}
  </Card>
)
