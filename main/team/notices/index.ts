// Offers notices to the screens and to the rest of the application: the user's choices, the inbox, and what is shown on the desktop.

import type { HarnessFallback } from '../../../common/agent-lines'
import { handInToAgents } from '../../agents'
import { handle } from '../../core/bridge/handlers'
import { NotificationsChannels as Channels, harnessFallbackCopy } from '../../core/bridge/notifications'
import { onSessionChange } from '../../session'
import { clearInbox, listInbox, markInboxAllRead, markInboxRead, recordInbox } from './inbox'
import { getPrefs, setPrefs } from './preferences'
import { forgetTold } from './tell'

export { isJustTold, markConversationRead, settleStages, settleWaits } from './inbox'
export { prefers } from './preferences'
export { DEFAULT_WAIT, notifyHandoff, notifyTeammateReply, notifyWaitingHuman, settleTalk } from './teammates'
export { type News, tell } from './tell'
export { clip } from './words'

/** Called once, at start-up. */
export function registerNotices(): void {
  handle(Channels.getPrefs, getPrefs)
  handle(Channels.setPrefs, (_, patch) => setPrefs(patch))
  handle(Channels.getInbox, listInbox)
  handle(Channels.markRead, (_, id) => markInboxRead(id))
  handle(Channels.markAllRead, markInboxAllRead)
  onSessionChange(() => {
    forgetTold()
    clearInbox()
  })
  handInToAgents({ recordFallback })
}

/** Notes in the inbox that another agent has taken over. The window shows that as well, so it needs no notice on the desktop. */
const recordFallback = (notice: HarnessFallback): boolean =>
  recordInbox('harnessFallback', {
    ...harnessFallbackCopy(notice),
    kind: 'tool',
    meta: `Workspace · ${notice.product}`,
    tone: 'warning',
    icon: 'unplug',
    actionLabel: 'Open tool',
    actionIcon: 'plug',
    open: { type: 'route', href: '/integrations' },
    // The agent belongs to this computer, and so to all workspaces.
    workspaceId: null,
  }) !== null
