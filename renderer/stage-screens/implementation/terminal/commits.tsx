/** The commits of the phase on show, newest first, and the pull request that they are on. */
import { Check, CloudOff } from 'lucide-react'
import { memo } from 'react'
import type { CommitRow, PhaseView } from '../../../../main/stages/build/phases/records'
import { counted } from '../../../ui/format'
import { ButtonLink, Icon, PaneSection } from '../../../ui/kit'
import { Ago, shortSha, useStageAgent } from '../../common'
import styles from './commits.module.css'

/**
 * `phase.commits` has to come oldest first, since the list is turned round here. `toReversed`
 * makes a copy; reversing in place would change the phase’s own record and flip the order again at
 * the next render.
 */
export function Commits({ phase }: { phase: PhaseView }) {
  const { product } = useStageAgent()
  const { status, pullRequest, commits } = phase
  return (
    <PaneSection
      className={styles.commits}
      flush
      title={
        <span className={styles.title}>
          {status === 'merged' ? 'Commits of this phase' : 'Commits on this branch'}
        </span>
      }
      aside={
        pullRequest && (
          <ButtonLink variant="link" href={pullRequest.url}>
            {pullRequestLabel(pullRequest)}
          </ButtonLink>
        )
      }
    >
      {commits.length ? (
        <ul className={styles.list}>
          {commits.toReversed().map(commit => (
            <Commit key={commit.sha} commit={commit} />
          ))}
        </ul>
      ) : (
        <p className={styles.none}>
          No commits yet — Plovin commits each task as soon as {product} finishes it.
        </p>
      )}
    </PaneSection>
  )
}

/**
 * A draft is marked only as long as the pull request isn’t merged: `Open PR #12 (draft)`, but
 * `Merged in PR #12`.
 */
const pullRequestLabel = ({ number, state, draft }: NonNullable<PhaseView['pullRequest']>) =>
  state === 'merged' ? `Merged in PR #${number}` : `Open PR #${number}${draft ? ' (draft)' : ''}`

/**
 * Keyed by its sha and memoized, a row keeps its element when a newer commit is put above it, and
 * is skipped if its `commit` is still the same object.
 */
const Commit = memo(function Commit({ commit }: { commit: CommitRow }) {
  // `pushed` has three cases: true shows the check mark, false shows “Not pushed yet”, and any
  // other value shows neither, hence the strict comparison with false below. The sha becomes a
  // link only if there is a url and the commit is pushed.
  const { sha, subject, at, additions, deletions, files, pushed, url } = commit
  const id = <code>{shortSha(sha)}</code>
  return (
    <li>
      <p title={subject} className={styles.subject}>
        {subject}
      </p>
      <p className={styles.facts}>
        {url && pushed ? (
          <a href={url} target="_blank" rel="noreferrer">
            {id}
          </a>
        ) : (
          id
        )}
        <span className={styles.size}>
          +{additions} −{deletions} · {counted(files, 'file')}
        </span>
        <span className={styles.standing}>
          {pushed && (
            <span role="img" aria-label="Pushed" title="Pushed">
              <Icon icon={Check} size={12} />
            </span>
          )}
          {pushed === false && (
            <>
              <Icon icon={CloudOff} size={12} />
              Not pushed yet
              <span>·</span>
            </>
          )}
          <Ago at={at} />
        </span>
      </p>
    </li>
  )
})
