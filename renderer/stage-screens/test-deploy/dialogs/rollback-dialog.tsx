/** Brings back the version that passed before the live one, as a new deployment. */
import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import { deployRouteOf } from '../../../../main/core/bridge/test-deploy'
import { formatWhen } from '../../../ui/format'
import { Button, Dialog, InlineAlert } from '../../../ui/kit'
import type { LoadedStage08 } from '../use-stage08'
import styles from './dialogs.module.css'

export interface RollbackDialogProps {
  s: LoadedStage08
  onClose: () => void
}

export function RollbackDialog({ s, onClose }: RollbackDialogProps) {
  const { rollbackTarget: target, environment, stage } = s.state
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function rollBack() {
    if (!target) return
    setBusy(true)
    setError(null)
    const refusal = await s.rollback(target.deploymentId)
    setBusy(false)
    if (refusal) setError(refusal.message)
    else onClose()
  }

  const { live } = environment
  const onHost = deployRouteOf(stage.tools) === 'docker'
  return (
    <Dialog
      title={target ? `Roll back to ${target.version}?` : 'Nothing to roll back to'}
      subtitle={environment.hostname ?? undefined}
      width={500}
      busy={busy}
      onClose={onClose}
      onSubmit={rollBack}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="danger" icon={Undo2} loading={busy} disabled={!target && !busy}>
            {busy ? 'Starting…' : `Roll back to ${target?.version ?? '…'}`}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        {target ? (
          <p>
            Plovin deploys <code>{target.version}</code>
            {target.at && ` (deployed ${formatWhen(target.at)})`} again as a new deployment:{' '}
            {onHost
              ? 'its container restarts on the test host (rebuilt if it’s gone), the proxy switches to it and the smoke test runs.'
              : 'the test address switches to it and the smoke test runs.'}
            {live && (
              <>
                {' '}
                <code>{live.version}</code> stays live until then
                {onHost && ', and its container is kept stopped for a roll forward'}.
              </>
            )}
          </p>
        ) : (
          <p>There’s no earlier passing deployment of this project.</p>
        )}
        {error && !busy && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
