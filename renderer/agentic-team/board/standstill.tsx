/** Why nothing happens on the board, and what makes it begin. */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Teammate } from '../../../main/team/records'
import { useProjects } from '../../ui/data'
import { Button } from '../../ui/kit'
import styles from './orchestration-board.module.css'

export interface StandstillProps {
  /** Without one that isn't paused, nothing begins by itself. */
  orchestrator: Teammate | null
  /** Null for those who may not. */
  onAddTeammate: (() => void) | null
  onResume: (() => void) | null
}

export function Standstill({ orchestrator, onAddTeammate, onResume }: StandstillProps) {
  return (
    <div role="note" className={styles.standstill}>
      {orchestrator ? (
        <>
          Nothing here begins while {orchestrator.name} is paused.{' '}
          {onResume && <Way onClick={onResume}>Resume {orchestrator.name}</Way>}
        </>
      ) : (
        <>
          Nothing here begins by itself: the team has no orchestrator.{' '}
          {onAddTeammate ? <Way onClick={onAddTeammate}>Add one</Way> : 'Ask an admin to add one.'}
        </>
      )}
    </div>
  )
}

interface NothingToDoProps {
  hasOwners: boolean
  /** Null for those who may not. */
  onAddOwner: (() => void) | null
  onAssign: (() => void) | null
}

/** All is well, and still nobody works: so it is after the first teammates have come. */
export function NothingToDo({ hasOwners, onAddOwner, onAssign }: NothingToDoProps) {
  const { projects, loading } = useProjects()
  const navigate = useNavigate()
  if (hasOwners && !loading && projects.length === 0) {
    return (
      <div role="note" className={styles.calm}>
        Nobody has work yet, because there is no project.{' '}
        <Way onClick={() => void navigate('/projects')}>Go to Projects</Way>
      </div>
    )
  }
  return (
    <div role="note" className={styles.calm}>
      {hasOwners ? (
        <>
          Nobody has work yet. When a stage is approved, whoever owns the next one begins.{' '}
          {onAssign && <Way onClick={onAssign}>Assign a stage now</Way>}
        </>
      ) : (
        <>
          Nobody owns a stage yet, so there is nobody to hand work to.{' '}
          {onAddOwner ? (
            <Way onClick={onAddOwner}>Add who does the work</Way>
          ) : (
            'Ask an admin to add somebody.'
          )}
        </>
      )}
    </div>
  )
}

const Way = (props: { onClick: () => void; children: ReactNode }) => <Button variant="link" {...props} />
