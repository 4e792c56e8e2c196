// One page of the browser, which is one window.

import type { Protocol } from 'devtools-protocol'
import type { Connection, Session } from './connection'

/** The size with which a window opens. */
export interface WindowSize {
  width: number
  height: number
}

export type Answer =
  | { status: number; headers: Record<string, string>; body: Uint8Array }
  | 'refuse'
  /** The browser asks the network itself. */
  | 'let go'

export interface Page {
  readonly target: string
  readonly session: Session
  readonly isOpen: boolean
  bounds(): Promise<Protocol.Browser.Bounds>
  setBounds(bounds: Protocol.Browser.Bounds): Promise<void>
  /** Closes the window without asking its page. */
  close(): void
  /** Answers what the page asks the network for. Whoever opens the page sets this and the two functions below. */
  answer: (url: string, isDocument: boolean) => Promise<Answer>
  /** The page died; its window is still there. */
  crashed: (crash: Crash) => void
  /** The window is gone, or with it the whole browser. */
  closed: (crash: Crash | null) => void
}

export interface Crash {
  reason: string
  code: number | null
}

/** A page with what only the browser's own side may know and change. */
export interface OpenPage extends Page {
  isOpen: boolean
  readonly sessionId: string
}

export function createPage(connection: Connection, targetId: string, sessionId: string): OpenPage {
  const findWindow = () => connection.send('Browser.getWindowForTarget', { targetId })
  return {
    target: targetId,
    sessionId,
    session: connection.session(sessionId),
    isOpen: true,
    bounds: async () => (await findWindow()).bounds,
    async setBounds(bounds) {
      const { windowId } = await findWindow()
      await connection.send('Browser.setWindowBounds', { windowId, bounds })
    },
    close: () => connection.tell('Target.closeTarget', { targetId }),
    answer: async () => 'refuse',
    crashed: () => {},
    closed: () => {},
  }
}
