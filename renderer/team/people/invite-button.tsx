/** The button that invites somebody to the workspace. It is disabled for users who may not do so. */
import { UserPlus } from 'lucide-react'
import { Button, type ButtonProps } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'

export function InviteButton(props: Pick<ButtonProps, 'variant' | 'onClick'>) {
  const { me } = useWorkspace()
  const canInvite = me?.permissions.canManageMembers ?? false
  return (
    <Button
      icon={UserPlus}
      disabled={!canInvite}
      title={canInvite ? undefined : 'Only admins invite members.'}
      {...props}
    >
      Invite member
    </Button>
  )
}
