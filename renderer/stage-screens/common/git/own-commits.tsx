/** Names what somebody has committed themselves, or merged from an open stage, before an approval merges it along. */
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { counted } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './stage-branch.module.css'

export function OwnCommits({ view: { approves } }: { view: Pick<StageView, 'approves'> }) {
  const commits = approves?.ownCommits
  if (!commits?.length) return null
  const how = commits.some(({ isDraft }) => isDraft) ? 'merged' : 'made'
  return (
    <InlineAlert
      tone="warning"
      className={styles.ownNote}
      title={`Approving merges ${counted(commits.length, 'commit')} that somebody has ${how} by hand`}
    >
      <ul aria-label="Commits by hand" className={styles.own}>
        {commits.map(({ sha, subject }) => (
          <li key={sha}>
            <code>{sha.slice(0, 7)}</code> {subject}
          </li>
        ))}
      </ul>
      Take what doesn’t belong to the product off the branch before you approve.
    </InlineAlert>
  )
}
