// One window of the application, as the rest of the main process uses it.

import type { Protocol } from 'devtools-protocol'
import type { BridgeDesk } from '../bridge'
import type { Page } from '../browser/page'
import { createEmitter } from '../emitter'
import type { Cancel, PageEvent, ShellWindow, WindowOptions } from '../types'
import type { PageReport } from './page'
import { createPageKeeper } from './page-keeper'
import { createTalk, type Talk } from './talk'

/** How long the page may take to take in that closing has to ask first. */
const HOLD_MS = 5000

interface WindowContext {
  desk: BridgeDesk
  bridgeScript: string
  /** Opens an empty window, perhaps in place of one that crashed; null: there is to be none any more. */
  openPage(hasCrashed: boolean): Promise<Page | null>
  /** Is told what the page reports of itself, as that the computer is idle. */
  report(facts: PageReport): void
  /** Opens an address that isn't one of the screens', in the user's usual browser. */
  outside(url: string): void
  /** The window is gone for good. */
  ended(window: AppWindow): void
}

export interface AppWindow extends ShellWindow, Pick<Talk, 'chosenPaths'> {
  bounds(): Promise<Protocol.Browser.Bounds | undefined>
  /** Asks the listeners of `close`; false when one of them keeps the window. */
  mayClose(): boolean
  /** Closes without asking. */
  destroy(): void
}

export function createWindow(id: number, options: WindowOptions, context: WindowContext): AppWindow {
  const events = createEmitter<{ close: [Cancel]; closed: []; page: [PageEvent] }>()
  let isFocused = false
  let isMinimized = false
  /** Work is in flight, so closing has to ask first. */
  let isHeld = false

  const talk = createTalk({
    desk: context.desk,
    bridgeScript: context.bridgeScript,
    window: () => window,
    loaded() {
      keeper.loaded()
      if (isHeld) window.holdsClose(true)
    },
    report: takeReport,
    failed: error => keeper.bridgeFailed(error),
  })

  const keeper = createPageKeeper(options, {
    talk,
    openPage: context.openPage,
    outside: context.outside,
    tell: event => events.emit('page', event),
    mayClose: () => window.mayClose(),
    pageClosed() {
      isFocused = false
      isMinimized = false
    },
    ended() {
      context.ended(window)
      events.emit('closed')
    },
  })

  const window: AppWindow = {
    id,
    get url() {
      return keeper.address()
    },
    isAlive: keeper.isAlive,
    isVisible: () => keeper.page() !== null && !isMinimized,
    isMinimized: () => isMinimized,
    isFocused: () => isFocused,
    async bringForward() {
      if (isMinimized) await keeper.page()?.setBounds({ windowState: 'normal' })
      await keeper.page()?.session.send('Page.bringToFront')
    },
    close() {
      if (window.mayClose()) window.destroy()
    },
    mayClose: () => events.allows('close'),
    destroy: keeper.close,
    holdsClose(hold) {
      isHeld = hold
      talk.evaluate(`holdClose(${hold})`, HOLD_MS).catch(() => {}) // the next load gets it anyway
    },
    push: (channel, value) => {
      if (window.isAlive()) talk.push(channel, value)
    },
    evaluate: talk.evaluate,
    async capture() {
      const page = keeper.page()
      if (!page || keeper.isCrashed()) return new Uint8Array()
      // The picture comes as bytes; the published types know the JSON form only.
      const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
      return data as unknown as Uint8Array
    },
    bounds: async () => keeper.page()?.bounds(),
    chosenPaths: talk.chosenPaths,
    on: events.on as ShellWindow['on'],
  }

  function takeReport(facts: PageReport): void {
    if (facts.focused !== undefined) isFocused = facts.focused
    if (facts.visible !== undefined || facts.resized) void checkBounds()
    if (facts.outside) context.outside(facts.outside)
    context.report(facts)
  }

  /** The browser knows no smallest size for a window, so a window that became too small grows back. */
  async function checkBounds(): Promise<void> {
    const { minWidth, minHeight } = options
    const page = keeper.page()
    const bounds = await page?.bounds().catch(() => null)
    if (!bounds) return
    const { windowState, width = minWidth, height = minHeight } = bounds
    isMinimized = windowState === 'minimized'
    const isTooSmall = width < minWidth || height < minHeight
    if (windowState !== 'normal' || !isTooSmall) return
    const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
    // Asked for again: the page may have closed meanwhile.
    await keeper.page()?.setBounds(size)
  }

  keeper.open()
  return window
}
