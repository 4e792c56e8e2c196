/** The board of all work that the AI teammates have, with a column for each state. */
import type { ReactNode } from 'react'
import type { AgenticTeamOverview, Assignment } from '../../../main/team/records'
import styles from './orchestration-board.module.css'
import { NothingToDo, Standstill, type StandstillProps } from './standstill'

const COLUMNS = [
  ['working', 'Working'],
  ['waitingOnHuman', 'Waiting on a human'],
  ['queued', 'Queued'],
  ['doneToday', 'Done today'],
] as const satisfies [keyof AgenticTeamOverview['board'], string][]

interface OrchestrationBoardProps extends StandstillProps {
  board: AgenticTeamOverview['board']
  /** Whether no teammate has work. What the search hides counts, too. */
  isIdle: boolean
  /** Whether any teammate owns a stage. */
  hasOwners: boolean
  /** Says when queued work begins. Null for other work. */
  beginningOf: (assignmentId: string) => string | null
  onOpen: (assignment: Assignment) => void
  /** Null for users who may not assign work. */
  onAssign: (() => void) | null
}

export function OrchestrationBoard({
  board,
  isIdle,
  hasOwners,
  beginningOf,
  onOpen,
  onAssign,
  ...standstill
}: OrchestrationBoardProps) {
  // Work only begins by itself while there is one. Otherwise, `Standstill` says why nothing begins.
  const hasActiveOrchestrator = standstill.orchestrator !== null && !standstill.orchestrator.paused
  return (
    <section aria-labelledby="orchestration-board" className={styles.board}>
      <h2 id="orchestration-board" className={styles.title}>
        Orchestration board
      </h2>
      {isIdle && hasActiveOrchestrator && (
        <NothingToDo hasOwners={hasOwners} onAddOwner={standstill.onAddTeammate} onAssign={onAssign} />
      )}
      {isIdle && !hasActiveOrchestrator && <Standstill {...standstill} />}
      <div className={styles.columns}>
        {COLUMNS.map(([key, label]) => (
          <Column key={key} label={label} count={board[key].length} needsPerson={key === 'waitingOnHuman'}>
            {key === 'queued' && board.queued.length > 0 && !hasActiveOrchestrator && (
              <Standstill {...standstill} />
            )}
            {board[key].map(assignment => (
              <Row
                key={assignment.id}
                assignment={assignment}
                beginning={beginningOf(assignment.id)}
                onOpen={onOpen}
              />
            ))}
          </Column>
        ))}
      </div>
    </section>
  )
}

interface ColumnProps {
  label: string
  count: number
  /** Highlights the count: it is of what waits for a person. */
  needsPerson: boolean
  children: ReactNode
}

const Column = ({ label, count, needsPerson, children }: ColumnProps) => (
  <section aria-label={label} className={styles.column}>
    <header className={styles.head}>
      <h3 className={styles.label}>{label}</h3>
      <span data-tone={needsPerson && count ? 'warning' : undefined} className={styles.count}>
        {count}
      </span>
    </header>
    {count === 0 ? <p className={styles.none}>None</p> : children}
  </section>
)

interface RowProps {
  assignment: Assignment
  beginning: string | null
  onOpen: (assignment: Assignment) => void
}

function Row({ assignment, beginning, onOpen }: RowProps) {
  const { teammateName, title, projectName, stageName } = assignment
  const place = [projectName, stageName].filter(Boolean).join(' · ')
  return (
    <button type="button" className={styles.row} onClick={() => onOpen(assignment)}>
      <span className={styles.second}>{teammateName || 'Teammate'}</span>
      <span title={title} className={styles.work}>
        {title}
      </span>
      <span title={place} className={styles.second}>
        {place}
      </span>
      {beginning && <span className={styles.beginning}>{beginning}</span>}
    </button>
  )
}
