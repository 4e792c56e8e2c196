/** Names the commits that people have made or merged by hand, and that an approval would merge along with the agent's work. */
import type { OwnCommit } from '../../../../common/own-work'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { counted } from '../../../ui/format'
import { Command, InlineAlert } from '../../../ui/kit'
import { shortSha } from '../words'
import styles from './stage-branch.module.css'

interface OwnCommitsProps {
  view: Pick<StageView, 'approves'>
  className?: string
}

export function OwnCommits({ view: { approves }, className }: OwnCommitsProps) {
  if (approves?.ownWork) {
    return (
      <InlineAlert tone="warning" className={className}>
        {approves.ownWork.join(' ')}
      </InlineAlert>
    )
  }
  const commits = approves?.ownCommits?.filter(({ files }) => !files)
  if (!commits?.length) return null
  const place = approves?.place
  const unwanted = commits.find(commit => canBeUndone(commit, commits))
  // A draft is an unapproved stage’s work, which somebody has merged into this branch.
  const drafts = commits.filter(({ isDraft }) => isDraft)
  const made = drafts.length < commits.length && 'made'
  const verb = [made, drafts.length > 0 && 'merged'].filter(Boolean).join(' or ')
  return (
    <InlineAlert
      tone="warning"
      className={className}
      title={`Approving merges ${counted(commits.length, 'commit')} that somebody has ${verb} by hand`}
    >
      <ul aria-label="Commits by hand" className={styles.own}>
        {commits.map(({ sha, subject }) => (
          <li key={sha}>
            <code>{shortSha(sha)}</code> {subject}
          </li>
        ))}
      </ul>
      {place && unwanted && (
        <>
          To leave one out, undo it before you approve. In a terminal, in {place.folder}:{' '}
          <Command>git switch {place.branch}</Command>, then{' '}
          <Command>git revert --no-edit {shortSha(unwanted.sha)}</Command>
        </>
      )}
    </InlineAlert>
  )
}

/** By a simple `git revert`: that refuses merges, and a commit that was undone already would come back. */
function canBeUndone({ subject, isMerge }: OwnCommit, commits: readonly OwnCommit[]): boolean {
  const isUndone = commits.some(other => other.subject === `Revert "${subject}"`)
  return !isMerge && !isUndone && !subject.startsWith('Revert "')
}
