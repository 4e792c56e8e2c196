/** One line under a stage’s facts: its branch, the last commit, and how far that is on its way to the base branch. */
import { GitBranch } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { RepositoryAddress } from '../../../projects/repository-address'
import { ask, useApi } from '../../../ui/data'
import { relativeTime } from '../../../ui/format'
import { Button, Icon, InlineAlert } from '../../../ui/kit'
import { branchStatus } from './branch-status'
import styles from './stage-branch.module.css'

interface StageBranchProps {
  projectId: string
  stageNumber: number
  /** Shows only how the branch's way to the base branch has ended, and nothing before that. */
  onlyEnd?: boolean
}

export function StageBranch({ projectId, stageNumber, onlyEnd = false }: StageBranchProps) {
  const { state, retrying, retry } = useStageGit(projectId, stageNumber)
  // The early returns have to stay below the hook, since React needs the same hooks in each
  // render.
  if (!state?.checkout) return null
  const { branch, base, checkout, exists, merged, head, branchUrl, commitUrl, error, busy } = state
  // An error counts as an end too, so `onlyEnd` shows failures as well as merges. Without
  // `onlyEnd`, a branch that exists or is being worked on is enough.
  const hasEnded = merged || Boolean(error)
  const hasBegun = exists || Boolean(busy)
  if (!hasEnded && (onlyEnd || !hasBegun)) return null

  // During a retry the text is the busy one and no warning is set, so the old error matches
  // neither: the alert below disappears, and the buttons with it, until the answer is in.
  const { icon, tone, text, title, to, warning, spin, canRetry } = branchStatus(state, retrying)
  /** What has failed, with what the user can do: too much for the line. */
  const trouble = error !== null && [text, warning].includes(error) ? error : null
  // Rendered in one place only: in the alert when there is trouble, otherwise at the end of the
  // line.
  const buttons = canRetry && (
    <>
      <Button variant="link" onClick={retry}>
        Retry
      </Button>
      {state.atAddress && (
        <RepositoryAddress variant="link" projectId={projectId} thenRetry onMoved={retry} />
      )}
    </>
  )
  // An unmerged branch with an error has that error as its text, so it moves to a red alert and
  // the line keeps just branch and commit. With `onlyEnd` nothing would be left of the line, so it
  // is dropped. After a finished merge the error is the warning instead: the line still says
  // "Merged into …", and the alert is yellow.
  return (
    <>
      {!(onlyEnd && text === trouble) && (
        <div className={styles.line}>
          {!onlyEnd && (
            <span className={styles.part}>
              <Icon icon={GitBranch} size={13} className={styles.icon} />
              <Address
                to={branchUrl}
                title={branchUrl ? `${merged ? base : branch} on the remote` : `In ${checkout}`}
              >
                {branch}
              </Address>
            </span>
          )}
          {!onlyEnd && head && (
            <span className={styles.part}>
              <Address to={commitUrl} title={head.subject}>
                {head.sha.slice(0, 7)}
              </Address>
              <span className={styles.when}>{relativeTime(head.at)}</span>
            </span>
          )}
          {text !== trouble && (
            <span data-tone={tone} title={title} className={styles.status}>
              <Icon icon={icon} size={13} className={spin ? styles.spin : styles.statusIcon} />
              {to ? (
                <Address to={to} title={title ?? text}>
                  {text}
                </Address>
              ) : (
                <span className={styles.text}>{text}</span>
              )}
              {warning && warning !== trouble && (
                <span data-tone="warning" className={styles.warning}>
                  · {warning}
                </span>
              )}
              {!trouble && buttons}
            </span>
          )}
        </div>
      )}
      {trouble && (
        <InlineAlert
          tone={text === trouble ? 'danger' : 'warning'}
          actions={buttons}
          className={styles.trouble}
        >
          {trouble}
        </InlineAlert>
      )}
    </>
  )
}

/** A link that opens in the system’s browser, or plain text where there is no page to open. */
function Address({ to, title, children }: { to: string | null; title: string; children: ReactNode }) {
  // An empty address counts as none, just like null.
  if (!to) {
    return (
      <span title={title} className={styles.name}>
        {children}
      </span>
    )
  }
  // `noreferrer` also keeps the opened page from getting a handle on this window.
  return (
    <a href={to} target="_blank" rel="noreferrer" title={title} className={styles.link}>
      {children}
    </a>
  )
}

/** How the stage's branch stands, in this computer's clone and on the remote. */
export function useStageGit(projectId: string, stageNumber: number) {
  const { stageGit, stageGitRetry, onStageGit } = window.plovin!.pipeline
  const [retrying, setRetrying] = useState(false)
  // Three sources feed the same state: the first request, the pushed updates and the answer to a
  // retry. The request depends on both the project and the stage number.
  const { data: state, set } = useApi(
    'pipeline.stageGit',
    () => stageGit(projectId, stageNumber),
    [projectId, stageNumber],
    {
      keep: false,
      // Updates for other stages arrive here as well. Both values are compared because a stage
      // number alone isn't unique across projects. What `onStageGit` returns is handed back to
      // `useApi`.
      follow: take =>
        onStageGit(
          pushed => pushed.projectId === projectId && pushed.stageNumber === stageNumber && take(pushed),
        ),
    },
  )
  return {
    state,
    retrying,
    // `retrying` covers the time until the answer, so the line spins even if no `busy` text has
    // been pushed yet.
    async retry() {
      setRetrying(true)
      const answer = await ask(() => stageGitRetry(projectId, stageNumber))
      setRetrying(false)
      // A refused retry leaves the state as it was, and its reason isn't shown from here.
      if (answer.ok) set(answer.data)
    },
  }
}
