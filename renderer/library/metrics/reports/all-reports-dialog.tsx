/** Every report of the project, newest first. */
import { useApi } from '../../../ui/data'
import { Button, Dialog, Loading } from '../../../ui/kit'
import { type ReportActions, ReportItem } from './report-item'
import styles from './reports.module.css'

interface AllReportsDialogProps {
  projectId: string
  /**
   * Shared with the card behind the dialog, so a download started in one place shows as busy in
   * both.
   */
  actions: ReportActions
  onClose: () => void
}

export function AllReportsDialog({ projectId, actions, onClose }: AllReportsDialogProps) {
  // Asks for the full list when the dialog opens, since the card has only what came with the
  // metrics.
  const { data, loading, error } = useApi(
    'metrics.listReports',
    () => window.plovin!.metrics.listReports(projectId),
    [projectId],
  )
  // Sorts a copy, so the loaded data keeps its order. Stays undefined until there is data, which
  // sets "not loaded" apart from "no reports" below.
  const reports = data?.toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
  // A list that is already there stays visible, whatever a later load does.
  return (
    <Dialog
      title="Reports"
      onClose={onClose}
      footer={
        <Button variant="primary" autoFocus onClick={onClose}>
          Close
        </Button>
      }
    >
      {reports && reports.length > 0 && (
        <ul className={styles.all}>
          {reports.map(report => (
            <ReportItem key={report.id} report={report} actions={actions} />
          ))}
        </ul>
      )}
      {reports?.length === 0 && <p className={styles.none}>No reports yet.</p>}
      {!reports && loading && <Loading>Loading reports…</Loading>}
      {!reports && !loading && (
        <p role="alert" className={styles.failure}>
          {error}
        </p>
      )}
    </Dialog>
  )
}
