/** Talking with an AI teammate, beside the team's screen. */
export { TalkDrawer, type TalkDrawerProps } from './talk-drawer'
