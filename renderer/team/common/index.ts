/** What the screens of the team share. */
export { attachmentMeta } from './attachments'
export { ProjectAvatar, TeamAvatar, type TeamAvatarProps } from './avatars'
export {
  filterMembers,
  type MemberSort,
  mentionQuery,
  PRESENCE,
  roleLabel,
  sortMembers,
  stageLabel,
} from './members'
export { useOpenStage } from './open-stage'
export { OVERVIEW_POLL_MS, type Polled, usePolled, useTeamOverview, useVisible } from './polled'
export { type Figure, Summary, type SummaryProps } from './summary'
