/** Gives a secret a new value. */
import { Lock, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { SecretView } from '../../../main/core/bridge/vault'
import { Dialog, FormButtons, InlineAlert } from '../../ui/kit'
import { StagePicker, ValueField } from './fields'
import styles from './secrets.module.css'
import type { Vault } from './use-vault'

export interface SecretDialogProps {
  vault: Vault
  secret: SecretView
  onClose: () => void
}

export function RotateDialog({ vault, secret, onClose }: SecretDialogProps) {
  const [value, setValue] = useState('')
  const [stages, setStages] = useState(secret.stages)
  const [error, setError] = useState<string | null>(null)
  const busy = vault.busy === 'rotate'
  const complete = value && stages.length > 0

  async function submit() {
    if (!complete || vault.busy !== null) return
    const moved = stages.join() !== secret.stages.join()
    const failure = await vault.rotate(secret.id, secret.name, { value, ...(moved && { stages }) })
    setError(failure)
    if (failure === null) onClose()
  }

  return (
    <Dialog
      title={`Rotate ${secret.name}`}
      icon={RefreshCw}
      subtitle="The new value replaces the current one in every stage that reads it. Runs already in flight keep the old one."
      busy={busy}
      unsaved={value !== ''}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <FormButtons busy={busy} onCancel={onClose} icon={Lock} disabled={!complete}>
          Rotate
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <ValueField
          label="New value"
          placeholder="Paste the new value"
          value={value}
          onChange={setValue}
          disabled={busy}
        />
        <StagePicker value={stages} onChange={setStages} disabled={busy} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
