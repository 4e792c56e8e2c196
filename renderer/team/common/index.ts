/** What the screens for people and for AI teammates have in common. */
export { attachmentMeta } from './attachments'
export { ProjectAvatar, TeamAvatar } from './avatars'
export { FirstAnswer } from './first-answer'
export {
  filterMembers,
  type MemberSort,
  mentionQuery,
  PRESENCE,
  sortMembers,
} from './members'
export { useOpenStage } from './open-stage'
export { OVERVIEW_POLL_MS, useTeamOverview } from './overview'
export { Summary } from './summary'
export { TypingDots } from './typing-dots'
