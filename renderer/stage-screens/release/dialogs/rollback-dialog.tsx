/** The dialog that brings back the version that was in production before. */
import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import { ActionDialog } from '../../common'
import { nameOf } from '../words'
import { type ReleaseDialogProps, STOPS_FIRST } from './deploy-dialog'

export function RollbackDialog({ handle, onClose }: ReleaseDialogProps) {
  // `stopsFirst` tells why the live version has to stop before the other one starts. Null: both run until the switch.
  const { route, stopsFirst } = handle.state
  const { live, previous } = handle.state.production
  // The version that was offered when the dialog opened: a release meanwhile would change `previous`.
  const [target] = useState(previous)
  const targetName = target && nameOf(handle.state, target.version)
  const liveName = live && nameOf(handle.state, live.version)
  return (
    <ActionDialog
      title={`Roll back production to ${targetName ?? 'the previous release'}?`}
      subtitle={`${target?.hostname ?? 'Production'} switches back from ${liveName ?? 'the live version'} once ${targetName ?? 'it'} answers again. Migrations aren’t undone.`}
      width={520}
      needsServices
      labels={['Roll back', 'Starting…']}
      icon={Undo2}
      run={() => handle.rollback(target?.deploymentId ?? '')}
      onClose={onClose}
    >
      {stopsFirst && <p>{STOPS_FIRST[stopsFirst]}</p>}
      {route === 'docker' && live && !stopsFirst && (
        <p>Then {liveName} is stopped, with its background jobs.</p>
      )}
      <p>The rollback is recorded in the project’s audit with your name and the time.</p>
    </ActionDialog>
  )
}
