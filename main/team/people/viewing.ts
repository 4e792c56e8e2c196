// Which conversation the user has before their eyes: nothing needs to be announced of it.

import { isId } from '../../core/ids'
import { windowInFront } from '../../core/window'
import type { ShellWindow } from '../../shell/types'

let shown: { conversationId: string; windowId: number } | null = null

/** What a window shows from now on; anything but an id: no conversation. */
export function show(from: ShellWindow | null, conversationId: unknown): void {
  shown = from && isId(conversationId) ? { conversationId, windowId: from.id } : null
}

/** The conversation in the window in front; null when there is none, or the user is elsewhere. */
export function viewing(): string | null {
  const window = windowInFront()
  return window && shown?.windowId === window.id ? shown.conversationId : null
}
