/** The stage’s runs, behind a button of the top bar. */
import { Ban, Check, History, Hourglass, LoaderCircle, TriangleAlert, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useNavigate } from 'react-router'
import type { Run, RunStatus } from '../../../../main/session/records'
import { counted, formatCost, formatDuration, relativeTime } from '../../../ui/format'
import { Button, Popover, StatusPill } from '../../../ui/kit'
import styles from './run-history.module.css'

/**
 * Keyed by every `RunStatus`, so a status added to that type doesn't compile until it has a pill
 * here. `Entry` spreads the value whole into `StatusPill`.
 */
const STATUS: Record<RunStatus, ComponentProps<typeof StatusPill>> = {
  queued: { tone: 'neutral', icon: Hourglass, label: 'Queued' },
  running: { tone: 'accent', icon: LoaderCircle, label: 'Running', spin: true },
  needs_review: { tone: 'warning', icon: TriangleAlert, label: 'Needs review' },
  done: { tone: 'success', icon: Check, label: 'Done' },
  failed: { tone: 'danger', icon: X, label: 'Failed' },
  canceled: { tone: 'neutral', icon: Ban, label: 'Canceled' },
}

export function RunHistory({ runs }: { runs: readonly Run[] }) {
  // Stands before the early return below, since React needs the same hooks in the same order at
  // each render, with or without runs.
  const navigate = useNavigate()
  // `toSorted` copies, so the caller's readonly list keeps its order. Runs 3, 7 and 5 are listed
  // as 7, 5, 3.
  const newestFirst = runs.toSorted((a, b) => b.number - a.number)
  const [newest] = newestFirst
  // Without runs there is no button at all. Past this line `newest` is set, and the link to all
  // runs takes its project and stage from it, which holds only while the runs passed in belong to
  // one stage.
  if (!newest) return null
  return (
    <Popover
      align="right"
      className={styles.panel}
      trigger={({ open, toggle }) => (
        <Button variant="ghost" icon={History} aria-haspopup="dialog" aria-expanded={open} onClick={toggle}>
          History ({counted(runs.length, 'run')})
        </Button>
      )}
    >
      {close => (
        <>
          <ol aria-label="Runs">
            {newestFirst.map(run => (
              <Entry key={run.id} run={run} />
            ))}
          </ol>
          <Button
            variant="link"
            className={styles.all}
            onClick={() => {
              close()
              void navigate(
                `/runs?project=${encodeURIComponent(newest.projectId)}&stage=${newest.stageNumber}`,
              )
            }}
          >
            All runs of this stage
          </Button>
        </>
      )}
    </Popover>
  )
}

function Entry({ run }: { run: Run }) {
  const { number, status, startedAt, finishedAt, durationMs, cost, error } = run
  // An unfinished run is dated by its start. With neither time, the fact drops out.
  const lastTime = finishedAt ?? startedAt
  // Falsy facts are filtered out before the join, so a missing one leaves no stray dot: without a
  // cost, only time and duration remain. The duration is compared with null so that 0 still
  // reaches `formatDuration`. With no facts left, the row shows a dash.
  const facts = [
    lastTime && relativeTime(lastTime),
    durationMs !== null && formatDuration(durationMs),
    formatCost(cost?.amount),
  ].filter(Boolean)
  // The error's message appears only under a failed or canceled run. In any other status, a run
  // that carries one shows just its pill.
  return (
    <li className={styles.run}>
      <div className={styles.words}>
        <strong className={styles.number}>Run #{number}</strong>
        <span className={styles.facts}>{facts.join(' · ') || '—'}</span>
      </div>
      <StatusPill {...STATUS[status]} />
      {(status === 'failed' || status === 'canceled') && error?.message && (
        <p className={styles.error}>{error.message}</p>
      )}
    </li>
  )
}
