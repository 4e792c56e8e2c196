/** Asks before a member is removed from the workspace. */
import { Trash2, TriangleAlert } from 'lucide-react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { ConfirmDialog } from '../../ui/kit'
import { nameOf } from './members'

interface RemoveDialogProps {
  member: WorkspaceMember
  busy: boolean
  error: string | null
  onClose: () => void
  onRemove: () => void
}

/**
 * Keeps no state of its own. `onRemove` only starts the removal, and the caller closes the dialog
 * by no longer rendering it, so a refusal can be shown here through `error`. The title falls back
 * to the e-mail when the display name is missing or blank.
 */
export const RemoveDialog = ({ member, busy, error, onClose, onRemove }: RemoveDialogProps) => (
  <ConfirmDialog
    icon={TriangleAlert}
    title={`Remove ${nameOf(member)}?`}
    confirm="Remove member"
    confirmIcon={Trash2}
    busy={busy}
    error={error}
    onClose={onClose}
    onConfirm={onRemove}
  >
    <p>
      {member.email} loses access to every project of this workspace. Their comments and approvals stay in the
      history. To bring them back, invite them again.
    </p>
  </ConfirmDialog>
)
