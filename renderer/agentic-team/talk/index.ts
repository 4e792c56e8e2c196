/** The conversation with an AI teammate, in a drawer beside other screens. */
export { TalkDrawer } from './talk-drawer'
