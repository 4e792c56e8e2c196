/** The fixes of what the testing stage has found, and how each stands. */
import { Ban, Check, CircleDashed, LoaderCircle, OctagonAlert, SkipForward, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { ReturnFixRound, ReturnFixTask, TaskStatus } from '../../../../main/stages/build/phases/records'
import { pad2 } from '../../../ui/format'
import { Button, List, ListRow, PaneSection, StatusPill } from '../../../ui/kit'
import { OpenStage, shortSha } from '../../common'
import { countDone } from '../words'
import styles from './fixes.module.css'

/**
 * Covers each status by its type, so a new `TaskStatus` doesn't compile until it has a pill here.
 * `canceled` reads "Skipped", the word that the Skip button uses.
 */
const PILL: Record<TaskStatus, ComponentProps<typeof StatusPill>> = {
  pending: { tone: 'ghost', icon: CircleDashed, label: 'Pending' },
  in_progress: { tone: 'accent', icon: LoaderCircle, label: 'In progress', spin: true },
  done: { tone: 'success', icon: Check, label: 'Done' },
  blocked: { tone: 'warning', icon: OctagonAlert, label: 'Blocked' },
  failed: { tone: 'danger', icon: X, label: 'Failed' },
  canceled: { tone: 'neutral', icon: Ban, label: 'Skipped' },
}

/**
 * Without the optional callbacks the list is only for reading.
 */
interface FixesPhaseProps {
  fixes: ReturnFixRound
  repositoryUrl: string | null
  /** The id of the fix whose output is shown. */
  selected?: string | null
  /**
   * Missing: the rows can't be clicked.
   */
  onSelect?: (task: string) => void
  /**
   * Missing: no row offers to skip, not even a stuck one.
   */
  onSkip?: (task: string) => void
  /**
   * Disables the Skip buttons; choosing a row still works.
   */
  busy?: boolean
}

/**
 * Draws the round as it is given and keeps no state: the caller holds the selection and carries
 * out a skip. So the statuses shown are as fresh as the `fixes` passed in.
 */
export function FixesPhase({
  fixes,
  repositoryUrl,
  selected = null,
  onSelect,
  onSkip,
  busy = false,
}: FixesPhaseProps) {
  // `testingStage` can be null, and then there is no stage to open, so the button beside the count
  // is left out.
  const { name, tasks, testingStage } = fixes
  const from = testingStage === null ? 'Testing' : pad2(testingStage)
  return (
    <PaneSection
      title={`${name} · from stage ${from}`}
      aside={
        <>
          {countDone(tasks)}/{tasks.length}
          {testingStage !== null && <OpenStage number={testingStage} size="sm" variant="secondary" />}
        </>
      }
      flush
      className={styles.section}
    >
      <List inset={24} aria-label={name} className={styles.list}>
        {tasks.map(task => {
          // Only a fix that has ended without success can be skipped. One that is pending or in
          // progress may still succeed, and a done or canceled one is settled.
          const isStuck = task.status === 'blocked' || task.status === 'failed'
          return (
            <ListRow
              key={task.id}
              sign={<StatusPill {...PILL[task.status]} className={styles.pill} />}
              name={task.name}
              detail={<Outcome task={task} repositoryUrl={repositoryUrl} />}
              selected={task.id === selected}
              onClick={onSelect && (() => onSelect(task.id))}
              actions={
                isStuck &&
                onSkip && (
                  <Button
                    size="sm"
                    icon={SkipForward}
                    disabled={busy}
                    title="Leaves this finding out of the fix round (Testing reports it again if it’s still there)"
                    onClick={() => onSkip(task.id)}
                  >
                    Skip
                  </Button>
                )
              }
            />
          )
        })}
      </List>
    </PaneSection>
  )
}

/** The commit that holds the fix, or why there is none. */
function Outcome({
  task: { status, commit, reason },
  repositoryUrl,
}: {
  task: ReturnFixTask
  repositoryUrl: string | null
}) {
  // A commit comes first: once there is one, a reason is no longer shown.
  if (commit) {
    // The short form is for reading only; the link below needs the full hash.
    const sha = <code>{shortSha(commit)}</code>
    // Without a repository's address there is nothing to link to, so the hash stands as plain
    // text.
    if (!repositoryUrl) return sha
    return (
      <a href={`${repositoryUrl}/commit/${commit}`} target="_blank" rel="noreferrer" className={styles.link}>
        {sha}
      </a>
    )
  }
  // Yields nothing to draw for the other statuses, and also for a stuck fix without a reason. The
  // title holds the whole text in case the row cuts it off.
  return (status === 'blocked' || status === 'failed') && reason && <span title={reason}>{reason}</span>
}
