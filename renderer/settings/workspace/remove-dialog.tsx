/** Asks before a member loses the workspace. */
import { Trash2, TriangleAlert } from 'lucide-react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { Button, Dialog } from '../../ui/kit'
import { nameOf } from './members'

export interface RemoveDialogProps {
  member: WorkspaceMember
  busy: boolean
  onClose: () => void
  onRemove: () => void
}

export const RemoveDialog = ({ member, busy, onClose, onRemove }: RemoveDialogProps) => (
  <Dialog
    role="alertdialog"
    size="sm"
    icon={TriangleAlert}
    iconTone="danger"
    title={`Remove ${nameOf(member)}?`}
    busy={busy}
    onClose={onClose}
    footer={
      <>
        <Button disabled={busy} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" icon={Trash2} loading={busy} onClick={onRemove}>
          Remove member
        </Button>
      </>
    }
  >
    <p>
      {member.email} loses access to every project of this workspace. Their comments and approvals stay in the
      history. To bring them back, invite them again.
    </p>
  </Dialog>
)
