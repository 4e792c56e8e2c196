/** Asks for a secret's new value, and lets the user change which stages get it. */
import { Lock, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { SecretView } from '../../../main/core/bridge/vault'
import { Dialog, FormButtons, InlineAlert } from '../../ui/kit'
import { StagePicker, ValueField } from './fields'
import styles from './secrets.module.css'
import type { Vault } from './use-vault'

/**
 * Replaces a secret's value through `vault.rotate` and sends its stages along only if they were
 * changed. The dialog starts with an empty value and the current stages, and needs both a value
 * and at least one stage. A failure is shown in place, and success closes the dialog. The props
 * type also serves the dialog that deletes a secret.
 */
export interface SecretDialogProps {
  vault: Vault
  secret: SecretView
  onClose: () => void
}

export function RotateDialog({ vault, secret, onClose }: SecretDialogProps) {
  const [value, setValue] = useState('')
  // Read from the secret on mounting only, so a dialog for another secret has to be mounted anew.
  const [stages, setStages] = useState(secret.stages)
  const [error, setError] = useState<string | null>(null)

  const isSaving = vault.busy === 'rotate'
  const isComplete = value && stages.length > 0

  async function submit() {
    if (!isComplete || vault.busy !== null) return
    // The picker returns stages in ascending order, so the joined texts can be compared. From [1,
    // 3], adding 2 gives "1,2,3", which differs; removing it again gives "1,3", which doesn't.
    const hasOtherStages = stages.join() !== secret.stages.join()
    // Spreading false adds nothing, so with unchanged stages the request carries only the value.
    const failure = await vault.rotate(secret.id, secret.name, { value, ...(hasOtherStages && { stages }) })
    setError(failure)
    if (failure === null) onClose()
  }

  return (
    <Dialog
      title={`Rotate ${secret.name}`}
      icon={RefreshCw}
      subtitle="The new value replaces the current one in every stage that reads it. Runs already in flight keep the old one."
      busy={isSaving}
      unsaved={value !== ''}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <FormButtons busy={isSaving} onCancel={onClose} icon={Lock} disabled={!isComplete}>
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
          disabled={isSaving}
        />
        <StagePicker value={stages} onChange={setStages} disabled={isSaving} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
