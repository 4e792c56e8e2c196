/** Names the commits that people have made or merged by hand, and that an approval would merge along with the agent's work. */
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { counted } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './stage-branch.module.css'

export function OwnCommits({ view: { approves } }: { view: Pick<StageView, 'approves'> }) {
  const commits = approves?.ownCommits?.filter(({ files }) => !files)
  if (!commits?.length) return null
  // A draft is an unapproved stage’s work, which somebody has merged into this branch.
  const drafts = commits.filter(({ isDraft }) => isDraft)
  const made = drafts.length < commits.length && 'made'
  const verb = [made, drafts.length > 0 && 'merged'].filter(Boolean).join(' or ')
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
      To leave one out, undo it on the stage’s branch before you approve:{' '}
      <code>git revert {commits[0]?.sha.slice(0, 7)}</code>
    </InlineAlert>
  )
}
