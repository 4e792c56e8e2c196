/** Asks before an AI teammate is removed, and says what becomes of its work. */
import { Trash2 } from 'lucide-react'
import type { Teammate } from '../../../main/team/records'
import { useAction } from '../../ui/data'
import { ConfirmDialog } from '../../ui/kit'

interface RemoveTeammateDialogProps {
  teammate: Teammate
  onClose: () => void
  onRemoved: () => void
}

/**
 * Makes the call itself and leaves the rest to the parent: `onRemoved` follows a removal that
 * worked, `onClose` a dialog that is given up.
 */
export function RemoveTeammateDialog({ teammate, onClose, onRemoved }: RemoveTeammateDialogProps) {
  const { id, name } = teammate
  const { busy, error, run } = useAction<'remove'>()
  const remove = async () => {
    // A failure comes back as a result with `ok` false, and its words arrive in `error`.
    const removed = await run(
      'remove',
      () => window.plovin!.agenticTeam.remove(id),
      `Couldn’t remove ${name}.`,
    )
    // If the removal failed, the dialog stays open and shows the error, so the user can confirm
    // again or close it.
    if (removed.ok) onRemoved()
  }
  return (
    <ConfirmDialog
      icon={Trash2}
      title={`Remove ${name}?`}
      confirm="Remove"
      confirmIcon={Trash2}
      busy={busy !== null}
      error={error}
      onClose={onClose}
      onConfirm={remove}
    >
      <p>
        {name} leaves the roster for everybody, with what was said in Talk. What it has made stays. A stage
        that it is working on goes on.
      </p>
    </ConfirmDialog>
  )
}
