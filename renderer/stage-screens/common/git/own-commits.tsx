/** Names the commits that people have made or merged by hand, and that an approval would merge along with the agent's work. */
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { counted } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './stage-branch.module.css'

export function OwnCommits({ view: { approves } }: { view: Pick<StageView, 'approves'> }) {
  const commits = approves?.ownCommits
  if (!commits?.length) return null
  // A draft is an unapproved stage’s work, which somebody has merged into this branch.
  const verb = commits.some(({ isDraft }) => isDraft) ? 'merged' : 'made'
  return (
    <InlineAlert
      tone="warning"
      className={styles.ownNote}
      title={`Approving merges ${counted(commits.length, 'commit')} that somebody has ${verb} by hand`}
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
