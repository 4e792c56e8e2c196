/** Asks before a secret is gone for every stage that reads it. */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { stagesCell } from '../../integrations/catalog'
import { Button, Dialog, InlineAlert } from '../../ui/kit'
import type { SecretDialogProps } from './rotate-dialog'
import styles from './secrets.module.css'

export function DeleteDialog({ vault, secret, onClose }: SecretDialogProps) {
  const { id, name, scope, projectName, stages } = secret
  const [error, setError] = useState<string | null>(null)
  const busy = vault.busy === 'remove'
  const where = scope === 'workspace' ? 'every project' : (projectName ?? 'its project')

  async function remove() {
    const failure = await vault.remove(id, name)
    setError(failure)
    if (failure === null) onClose()
  }

  return (
    <Dialog
      role="alertdialog"
      size="sm"
      icon={Trash2}
      iconTone="danger"
      title={`Delete ${name}?`}
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="danger" icon={Trash2} loading={busy} onClick={remove}>
            Delete secret
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <p>
          Stages {stagesCell(stages)} of {where} stop receiving {name}. This can’t be undone: to use it again,
          add it with its value.
        </p>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
