/** Deploys a version again that has passed its smoke test: the newest that isn't live or rolled back, unless another is chosen. */
import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import { deployRouteOf } from '../../../../common/deployments'
import { formatWhen } from '../../../ui/format'
import { Field, Select } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import type { LoadedStage08 } from '../use-stage08'

interface RollbackDialogProps {
  handle: LoadedStage08
  onClose: () => void
}

export function RollbackDialog({ handle, onClose }: RollbackDialogProps) {
  // rollbackTarget is the version offered first, rollbackTargets are all that can be chosen. The
  // select appears only when there are at least two.
  const { rollbackTarget, rollbackTargets, environment, stage } = handle.state
  // The default is read on the first render only. If the state brings another rollbackTarget while
  // the dialog is open, the chosen id stays as it was.
  const [chosenId, setChosenId] = useState(rollbackTarget?.deploymentId)
  // Looked up anew on each render, so a chosen version that has left the list gives way to the
  // default, then to the first of the list. With targets dep_3 and dep_2, choosing dep_2 finds its
  // entry; should dep_2 vanish, the default dep_3 is used. If nothing is left, target is
  // undefined: the button is disabled and run returns null.
  const target =
    rollbackTargets.find(({ deploymentId }) => deploymentId === chosenId) ??
    rollbackTarget ??
    rollbackTargets[0]
  const { live } = environment
  // Only the docker route has a container to restart or keep, so the other routes get a text
  // without it.
  const isOnTestHost = deployRouteOf(stage.tools) === 'docker'
  return (
    <ActionDialog
      title={target ? `Roll back to ${target.version}?` : 'Nothing to roll back to'}
      subtitle={environment.hostname ?? undefined}
      width={500}
      needsServices
      labels={[`Roll back to ${target?.version ?? '…'}`, 'Starting…']}
      icon={Undo2}
      variant="danger"
      disabled={!target}
      run={async () => (target ? handle.rollback(target.deploymentId) : null)}
      onClose={onClose}
    >
      {target ? (
        <>
          <p>
            Plovin deploys <code>{target.version}</code>
            {target.at && ` (deployed ${formatWhen(target.at)})`} again as a new deployment:{' '}
            {isOnTestHost
              ? 'its container restarts on the test host (rebuilt if it’s gone), the proxy switches to it and the smoke test runs.'
              : 'the test address switches to it and the smoke test runs.'}
            {live && (
              <>
                {' '}
                <code>{live.version}</code> stays live until then
                {isOnTestHost && ', and its container is kept stopped for a roll forward'}.
              </>
            )}
          </p>
          {rollbackTargets.length > 1 && (
            <Field label="Version">
              <Select value={target.deploymentId} onChange={event => setChosenId(event.target.value)}>
                {rollbackTargets.map(({ deploymentId, version, at }) => (
                  <option key={deploymentId} value={deploymentId}>
                    {version} · deployed {formatWhen(at)}
                  </option>
                ))}
              </Select>
            </Field>
          )}
        </>
      ) : (
        <p>There’s no earlier passing deployment of this project.</p>
      )}
    </ActionDialog>
  )
}
