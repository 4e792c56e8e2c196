/** Brings back the version that was in production before. */
import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import { ActionDialog } from '../../common'
import { nameOf } from '../words'
import { type ReleaseDialogProps, STOPS_FIRST } from './deploy-dialog'

export function RollbackDialog({ handle, onClose }: ReleaseDialogProps) {
  const { route, stopsFirst } = handle.state
  const { live, previous } = handle.state.production
  // The one that was offered: a release that comes meanwhile would bring another.
  const [target] = useState(previous)
  const name = target && nameOf(handle.state, target.version)
  return (
    <ActionDialog
      title={`Roll back production to ${name ?? 'the previous release'}?`}
      subtitle={`${target?.hostname ?? 'Production'} switches back from ${live ? nameOf(handle.state, live.version) : 'the live version'} once ${name ?? 'it'} answers again. Migrations aren’t undone.`}
      width={520}
      needsServices
      labels={['Roll back', 'Starting…']}
      icon={Undo2}
      run={() => handle.rollback(target?.deploymentId ?? '')}
      onClose={onClose}
    >
      {stopsFirst && <p>{STOPS_FIRST[stopsFirst]}</p>}
      {route === 'docker' && live && !stopsFirst && (
        <p>Then {nameOf(handle.state, live.version)} is stopped, with its background jobs.</p>
      )}
      <p>The rollback is recorded in the project’s audit with your name and the time.</p>
    </ActionDialog>
  )
}
