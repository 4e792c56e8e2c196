/** Notes on the board that say why no work begins, with a link to what the user can do about it. */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Teammate } from '../../../main/team/records'
import { useProjects } from '../../ui/data'
import { Button } from '../../ui/kit'
import styles from './orchestration-board.module.css'

export interface StandstillProps {
  /** Work only begins by itself while there is an orchestrator that isn't paused. */
  orchestrator: Teammate | null
  /** Null for users who may not add teammates. */
  onAddTeammate: (() => void) | null
  /** Null for users who may not resume the orchestrator. */
  onResume: (() => void) | null
}

export function Standstill({ orchestrator, onAddTeammate, onResume }: StandstillProps) {
  return (
    <div role="note" className={styles.standstill}>
      {orchestrator ? (
        <>
          Nothing here begins while {orchestrator.name} is paused.{' '}
          {onResume && <LinkButton onClick={onResume}>Resume {orchestrator.name}</LinkButton>}
        </>
      ) : (
        <>
          Nothing here begins by itself: the team has no orchestrator.{' '}
          {onAddTeammate ? (
            <LinkButton onClick={onAddTeammate}>Add one</LinkButton>
          ) : (
            'Ask an admin to add one.'
          )}
        </>
      )}
    </div>
  )
}

interface NothingToDoProps {
  hasOwners: boolean
  /** Null for users who may not add teammates. */
  onAddOwner: (() => void) | null
  /** Null for users who may not assign work. */
  onAssign: (() => void) | null
}

/** For a team that could work, but has nothing to do. It is so when the first teammates have just been added. */
export function NothingToDo({ hasOwners, onAddOwner, onAssign }: NothingToDoProps) {
  const { projects, loading } = useProjects()
  const navigate = useNavigate()
  if (hasOwners && !loading && projects.length === 0) {
    return (
      <div role="note" className={styles.calm}>
        Nobody has work yet, because there is no project.{' '}
        <LinkButton onClick={() => void navigate('/projects')}>Go to Projects</LinkButton>
      </div>
    )
  }
  return (
    <div role="note" className={styles.calm}>
      {hasOwners ? (
        <>
          Nobody has work yet. When a stage is approved, whoever owns the next one begins.{' '}
          {onAssign && <LinkButton onClick={onAssign}>Assign a stage now</LinkButton>}
        </>
      ) : (
        <>
          Nobody owns a stage yet, so there is nobody to hand work to.{' '}
          {onAddOwner ? (
            <LinkButton onClick={onAddOwner}>Add who does the work</LinkButton>
          ) : (
            'Ask an admin to add somebody.'
          )}
        </>
      )}
    </div>
  )
}

const LinkButton = (props: { onClick: () => void; children: ReactNode }) => (
  <Button variant="link" {...props} />
)
