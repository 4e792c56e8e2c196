/** All that the teammates are on, by how it stands. */
import type { ReactNode } from 'react'
import type { AgenticTeamOverview, Assignment, Teammate } from '../../../main/team/records'
import { firstName } from '../../ui/format'
import { Button } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import styles from './orchestration-board.module.css'

const COLUMNS = [
  ['working', 'Working'],
  ['waitingOnHuman', 'Waiting on a human'],
  ['queued', 'Queued'],
  ['doneToday', 'Done today'],
] as const satisfies [keyof AgenticTeamOverview['board'], string][]

export interface OrchestrationBoardProps {
  board: AgenticTeamOverview['board']
  /** Without one that isn't paused, nothing queued begins by itself. */
  orchestrator: Teammate | null
  nameOf: (memberId: string) => string | null
  onOpen: (assignment: Assignment) => void
  /** Null for those who may not. */
  onAddOrchestrator: (() => void) | null
  onResume: (() => void) | null
}

export function OrchestrationBoard({ board, nameOf, onOpen, ...standstill }: OrchestrationBoardProps) {
  const ownId = useWorkspace().me?.membership?.id
  const begins = !standstill.orchestrator?.paused && standstill.orchestrator !== null
  /** Work runs where it was given. */
  const computerOf = ({ memberId }: Assignment) => {
    if (!begins || !memberId) return null
    if (memberId === ownId) return 'on your computer'
    const name = nameOf(memberId)
    return name && `on ${firstName(name)}’s computer`
  }
  return (
    <section aria-labelledby="orchestration-board" className={styles.board}>
      <h2 id="orchestration-board" className={styles.title}>
        Orchestration board
      </h2>
      <div className={styles.columns}>
        {COLUMNS.map(([key, label]) => (
          <Column key={key} label={label} count={board[key].length} asks={key === 'waitingOnHuman'}>
            {key === 'queued' && board.queued.length > 0 && !begins && <Standstill {...standstill} />}
            {board[key].map(assignment => (
              <Row
                key={assignment.id}
                assignment={assignment}
                where={key === 'queued' ? computerOf(assignment) : null}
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
  asks: boolean
  children: ReactNode
}

const Column = ({ label, count, asks, children }: ColumnProps) => (
  <section aria-label={label} className={styles.column}>
    <header className={styles.head}>
      <h3 className={styles.label}>{label}</h3>
      <span data-tone={asks && count ? 'warning' : undefined} className={styles.count}>
        {count}
      </span>
    </header>
    {count === 0 ? <p className={styles.none}>None</p> : children}
  </section>
)

interface RowProps {
  assignment: Assignment
  where: string | null
  onOpen: (assignment: Assignment) => void
}

function Row({ assignment, where, onOpen }: RowProps) {
  const { teammateName, title, projectName, stageName } = assignment
  const place = [projectName, stageName].filter(Boolean).join(' · ')
  return (
    <button type="button" className={styles.row} onClick={() => onOpen(assignment)}>
      <span className={styles.second}>
        {teammateName || 'Teammate'}
        {where && ` ${where}`}
      </span>
      <span title={title} className={styles.work}>
        {title}
      </span>
      <span title={place} className={styles.second}>
        {place}
      </span>
    </button>
  )
}

type StandstillProps = Pick<OrchestrationBoardProps, 'orchestrator' | 'onAddOrchestrator' | 'onResume'>

function Standstill({ orchestrator, onAddOrchestrator, onResume }: StandstillProps) {
  return (
    <div role="note" className={styles.standstill}>
      {orchestrator ? (
        <>
          Nothing here begins while {orchestrator.name} is paused.{' '}
          {onResume && (
            <Button variant="link" onClick={onResume}>
              Resume {orchestrator.name}
            </Button>
          )}
        </>
      ) : (
        <>
          Nothing here begins by itself: the team has no orchestrator.{' '}
          {onAddOrchestrator ? (
            <Button variant="link" onClick={onAddOrchestrator}>
              Add one
            </Button>
          ) : (
            'Ask an admin to add one.'
          )}
        </>
      )}
    </div>
  )
}
