/** Talking with an AI teammate, beside the team's screen. */
export { TalkDrawer } from './talk-drawer'
