// Knows which conversation the user has on the screen. Its new messages need no notice.

import { isId } from '../../core/ids'
import { windowInFront } from '../../core/window'
import type { ShellWindow } from '../../shell/types'

let shownConversation: { conversationId: string; windowId: number } | null = null

/** Notes which conversation a window shows from now on. Anything but an id means none. */
export function noteShown(from: ShellWindow | null, conversationId: unknown): void {
  shownConversation = from && isId(conversationId) ? { conversationId, windowId: from.id } : null
}

/** Id of the conversation in the window that is in front. Null: it shows none, or the user is in another program. */
export function viewedConversation(): string | null {
  const window = windowInFront()
  return window && shownConversation?.windowId === window.id ? shownConversation.conversationId : null
}
