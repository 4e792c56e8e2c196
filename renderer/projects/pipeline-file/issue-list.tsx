/** Lists the first problems of a pipeline file that can't be read. */
import type { FileIssue } from '../../../main/session/records'
import styles from './pipeline-file.module.css'
import { shownIssues } from './words'

export function IssueList({ label, issues }: { label?: string; issues: readonly FileIssue[] }) {
  const { lines, more } = shownIssues(issues)
  return (
    lines.length > 0 && (
      <ul aria-label={label} className={styles.issues}>
        {lines.map(line => (
          <li key={line}>{line}</li>
        ))}
        {more > 0 && <li>+{more} more</li>}
      </ul>
    )
  )
}
