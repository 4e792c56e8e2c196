/** Opens the invite, for those who may invite. */
import { UserPlus } from 'lucide-react'
import { Button, type ButtonProps } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'

export function InviteButton(props: Pick<ButtonProps, 'variant' | 'onClick'>) {
  const { me } = useWorkspace()
  const may = me?.permissions.canManageMembers ?? false
  return (
    <Button
      icon={UserPlus}
      disabled={!may}
      title={may ? undefined : 'Only admins invite members.'}
      {...props}
    >
      Invite member
    </Button>
  )
}
