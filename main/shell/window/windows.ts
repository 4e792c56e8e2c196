// The application's windows: opens them, and opens them again when the browser failed under them.

import { setTimeout as sleep } from 'node:timers/promises'
import type { BridgeDesk } from '../bridge'
import type { Browser } from '../browser/browser'
import { ClosedDisplay } from '../browser/launch'
import type { Page, WindowSize } from '../browser/page'
import { createEmitter } from '../emitter'
import type { ShellWindow, Windows } from '../types'
import type { PageReport } from './page'
import { type AppWindow, createWindow } from './window'

/** A browser that fails again before it has run for so long is started again after a pause, which grows each time. */
const STEADY_MS = 60_000
const LONGEST_PAUSE_MS = 30_000

interface WindowsOptions {
  browser: Browser
  desk: BridgeDesk
  bridgeScript: string
  /** Opens what a page wants to show beside itself, as a link to a website. */
  outside(url: string): void
  /** No window can be shown at all, and none ever was. */
  failed(error: unknown): void
}

interface WindowDesk extends Windows {
  all(): AppWindow[]
  /** Opens the browser with an empty window, which the first `create` then takes. */
  prepare(size: WindowSize): void
  closeAll(): Promise<void>
  on(event: 'created', run: (window: ShellWindow) => void): () => void
  on(event: 'all-closed', run: () => void): () => void
  on(event: 'report', run: (facts: PageReport) => void): () => void
}

export function createWindows(options: WindowsOptions): WindowDesk {
  const { browser, desk, bridgeScript, outside } = options
  const events = createEmitter<{ created: [ShellWindow]; 'all-closed': []; report: [PageReport] }>()
  /** The oldest first. */
  const openWindows: AppWindow[] = []
  /** The window that opened early, until the first `create` takes it. */
  let preparedWindow: { page: Promise<Page>; size: WindowSize } | null = null
  let lastId = 0
  let failures = 0
  /** When a window has last opened; 0 before the first. */
  let lastOpenedAt = 0
  let isEnding = false

  /** An empty window, after as many tries as it takes. Null: the application ends, or no window can be shown at all. */
  async function openPage(size: WindowSize, hasCrashed: boolean): Promise<Page | null> {
    if (hasCrashed) failures = Date.now() - lastOpenedAt > STEADY_MS ? 0 : failures + 1
    while (!isEnding) {
      // No unref: while there is no browser, only this timer keeps the application from ending.
      if (failures > 1) await sleep(Math.min(500 * 2 ** failures, LONGEST_PAUSE_MS))
      const early = preparedWindow
      preparedWindow = null
      try {
        const page = await (early?.page ?? browser.open(size))
        if (early && !page.isOpen) continue // somebody has closed it before it was used
        const hasOtherSize = early && (early.size.width !== size.width || early.size.height !== size.height)
        if (hasOtherSize) await page.setBounds({ width: size.width, height: size.height })
        lastOpenedAt = Date.now()
        return page
      } catch (error) {
        failures++
        // Whoever logs out takes the display along. Without a window, the application ends in its usual order.
        const hasLostDisplay = lastOpenedAt > 0 && error instanceof ClosedDisplay
        if (lastOpenedAt > 0 && !hasLostDisplay) continue
        if (!isEnding && !hasLostDisplay) options.failed(error)
        return null
      }
    }
    return null
  }

  return {
    create(window) {
      const { width, height } = window
      const created = createWindow(++lastId, window, {
        desk,
        bridgeScript,
        outside,
        openPage: hasCrashed => openPage({ width, height }, hasCrashed),
        report: facts => events.emit('report', facts),
        ended(closed) {
          openWindows.splice(openWindows.indexOf(closed), 1)
          if (openWindows.length === 0 && !isEnding) queueMicrotask(() => events.emit('all-closed'))
        },
      })
      openWindows.push(created)
      events.emit('created', created)
      return created
    },
    all: () => [...openWindows],
    focused: () => openWindows.find(window => window.isFocused()) ?? null,
    prepare(size) {
      const page = browser.open(size)
      page.catch(() => {}) // `create` meets the failure
      preparedWindow = { page, size }
    },
    async closeAll() {
      isEnding = true
      for (const window of [...openWindows]) window.destroy()
      await browser.close()
    },
    on: events.on as WindowDesk['on'],
  }
}
