/** The newest reports, within reach. */
import type { MetricsReport } from '../../../../main/pipeline/records'
import { Button, Card, ChartHead } from '../../../ui/kit'
import { type ReportActions, ReportItem } from './report-item'
import styles from './reports.module.css'

const SHOWN = 4

interface ReportsCardProps {
  reports: readonly MetricsReport[]
  actions: ReportActions
  /** Without it there is nothing more to see. */
  onViewAll?: () => void
}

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
        {reports.slice(0, SHOWN).map(report => (
          <ReportItem key={report.id} report={report} actions={actions} />
        ))}
      </ul>
    ) : (
      <p className={styles.none}>No reports yet. Generate report makes one for the period on screen.</p>
    )}
  </Card>
)
