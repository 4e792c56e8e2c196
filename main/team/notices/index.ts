// What the user wants to be told, the inbox that keeps it, and the notices on the desktop.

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

/** Once, at start-up. */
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

/** The window shows it too, so it needs no notice on the desktop. */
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
    // The agent is this computer's.
    workspaceId: null,
  }) !== null
