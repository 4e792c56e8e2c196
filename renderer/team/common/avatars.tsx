/** The avatars of members and projects. */
import type { PresenceStatus } from '../../../main/team/records'
import { Avatar, type AvatarProps } from '../../ui/kit/display/avatar'
import { PRESENCE } from './members'

interface TeamAvatarProps extends Omit<AvatarProps, 'presence' | 'kind'> {
  /** Adds a dot that shows whether the member is there. */
  presence?: PresenceStatus
  /** Draws the avatar faded, as for a member who is offline. */
  dim?: boolean
  /** Whether it is the user. They have the same color everywhere; others have one by their name. */
  you?: boolean
}

/** The tone of the dot that shows whether somebody is there. */
const DOT = { active: 'success', idle: 'warning', offline: 'ghost' } as const

export function TeamAvatar({ presence, dim = false, you = false, style, ...avatar }: TeamAvatarProps) {
  // A newer service may send a presence that isn't known here. That one gets no dot.
  const knownPresence = presence && PRESENCE[presence]
  return (
    <Avatar
      color={you ? 1 : undefined}
      {...avatar}
      presence={knownPresence && { tone: DOT[presence], label: knownPresence.label }}
      style={dim ? { opacity: 0.45, ...style } : style}
    />
  )
}

export const ProjectAvatar = ({ name, size = 'xl' }: Pick<AvatarProps, 'name' | 'size'>) => (
  <Avatar name={name} kind="project" size={size} />
)
