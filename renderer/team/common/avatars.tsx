/** The badges of members and projects. */
import type { PresenceStatus } from '../../../main/team/records'
import { Avatar, type AvatarProps } from '../../ui/kit/display/avatar'
import { PRESENCE } from './members'

interface TeamAvatarProps extends Omit<AvatarProps, 'presence' | 'kind'> {
  /** Without it, nothing is said of whether they are there. */
  presence?: PresenceStatus
  /** Draws the avatar faded, as for a member who is offline. */
  dim?: boolean
  /** The user has the same color everywhere, whatever their name. */
  you?: boolean
}

const DOT = { active: 'success', idle: 'warning', offline: 'ghost' } as const

export const TeamAvatar = ({ presence, dim = false, you = false, style, ...avatar }: TeamAvatarProps) => (
  <Avatar
    color={you ? 1 : undefined}
    {...avatar}
    presence={presence && PRESENCE[presence] && { tone: DOT[presence], label: PRESENCE[presence].label }}
    style={dim ? { opacity: 0.45, ...style } : style}
  />
)

export const ProjectAvatar = ({ name, size = 'xl' }: Pick<AvatarProps, 'name' | 'size'>) => (
  <Avatar name={name} kind="project" size={size} />
)
