/** The report of the run, which people can comment on. */
import type { Stage09View } from '../../../../main/stages/validation/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { CommentableMarkdown } from '../../common'
import styles from './results.module.css'

interface ReportTabProps {
  state: Stage09View
  changeRequest: ChangeRequest | null
}

export function ReportTab({ state: { report }, changeRequest }: ReportTabProps) {
  // Null as long as there is no report, and with it the comments have no artifact to belong to.
  const artifact = report && {
    id: report.artifactId,
    fileName: 'Validation-report.md',
    currentVersion: report.version,
  }
  // Called before the return below, without a report too, because React needs the same hooks in
  // the same order on every render. Null goes in then.
  const comments = useComments(artifact)
  if (!report || !artifact) {
    return (
      <p className={styles.nothing}>
        Validation-report.md is written when the scenarios and the requirement check finish.
      </p>
    )
  }
  return (
    <CommentableMarkdown
      artifact={artifact}
      source={report.text}
      comments={comments}
      changeRequest={changeRequest}
    />
  )
}
