/** Asks before a secret is deleted, and says which stages lose it. */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { stagesCell } from '../../integrations/catalog'
import { ConfirmDialog } from '../../ui/kit'
import type { SecretDialogProps } from './rotate-dialog'

/**
 * Deletes the secret through `vault.remove` once the user confirms, and closes only after success.
 * A failure comes back as text and stays in the open dialog, so the user can try again.
 */
export function DeleteDialog({ vault, secret, onClose }: SecretDialogProps) {
  const { id, name, scope, projectName, stages } = secret
  const [error, setError] = useState<string | null>(null)
  const isDeleting = vault.busy === 'remove'
  // A project's secret can come without the project's name, and the sentence below still has to
  // read well.
  const where = scope === 'workspace' ? 'every project' : (projectName ?? 'its project')

  async function remove() {
    const failure = await vault.remove(id, name)
    // Null also clears the message of an earlier attempt.
    setError(failure)
    if (failure === null) onClose()
  }

  return (
    <ConfirmDialog
      icon={Trash2}
      title={`Delete ${name}?`}
      confirm="Delete secret"
      confirmIcon={Trash2}
      busy={isDeleting}
      error={error}
      onClose={onClose}
      onConfirm={remove}
    >
      <p>
        Stages {stagesCell(stages)} of {where} stop receiving {name}. This can’t be undone: to use it again,
        add it with its value.
      </p>
    </ConfirmDialog>
  )
}
