// The application's windows: opens them, and opens them again when the browser failed under them.

import { setTimeout as sleep } from 'node:timers/promises'
import type { BridgeDesk } from '../bridge'
import { type Browser, ClosedDisplay } from '../browser/browser'
import type { Look, Page } from '../browser/page'
import { createEmitter } from '../emitter'
import type { ShellWindow, Windows } from '../types'
import type { PageReport } from './page'
import { type AppWindow, createWindow } from './window'

/** A browser that fails again within a minute is started again at growing intervals. */
const STEADY_MS = 60_000
const LONGEST_PAUSE_MS = 30_000

interface WindowsOptions {
  browser: Browser
  desk: BridgeDesk
  bridgeScript: string
  outside(url: string): void
  /** No window can be shown at all, and none ever was. */
  failed(error: unknown): void
}

interface WindowDesk extends Windows {
  all(): AppWindow[]
  /** Opens the browser with an empty window, which the first `create` then takes. */
  prepare(look: Look): void
  closeAll(): Promise<void>
  on(event: 'created', run: (window: ShellWindow) => void): () => void
  on(event: 'all-closed', run: () => void): () => void
  on(event: 'report', run: (facts: PageReport) => void): () => void
}

export function createWindows(options: WindowsOptions): WindowDesk {
  const { browser, desk, bridgeScript, outside } = options
  const events = createEmitter<{ created: [ShellWindow]; 'all-closed': []; report: [PageReport] }>()
  const open: AppWindow[] = []
  let prepared: { page: Promise<Page>; look: Look } | null = null
  let lastId = 0
  let failures = 0
  let lastOpened = 0
  let ending = false

  async function openPage(look: Look, crashed: boolean): Promise<Page | null> {
    if (crashed) failures = Date.now() - lastOpened > STEADY_MS ? 0 : failures + 1
    while (!ending) {
      // Without its browser, this pause is all that the application lives for.
      if (failures > 1) await sleep(Math.min(500 * 2 ** failures, LONGEST_PAUSE_MS))
      const early = prepared
      prepared = null
      try {
        const page = await (early?.page ?? browser.open(look))
        if (early && !page.isOpen) continue
        if (early && (early.look.width !== look.width || early.look.height !== look.height)) {
          await page.setBounds({ width: look.width, height: look.height })
        }
        lastOpened = Date.now()
        return page
      } catch (error) {
        failures++
        // Whoever logs out takes the display along. Without a window, the application ends in its usual order.
        const isOver = lastOpened && error instanceof ClosedDisplay
        if (lastOpened && !isOver) continue
        if (!ending && !isOver) options.failed(error)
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
        openPage: crashed => openPage({ width, height }, crashed),
        report: facts => events.emit('report', facts),
        ended(gone) {
          open.splice(open.indexOf(gone), 1)
          if (open.length === 0 && !ending) queueMicrotask(() => events.emit('all-closed'))
        },
      })
      open.push(created)
      events.emit('created', created)
      return created
    },
    all: () => [...open],
    focused: () => open.find(window => window.isFocused()) ?? null,
    prepare(look) {
      const page = browser.open(look)
      page.catch(() => {}) // `create` meets the failure
      prepared = { page, look }
    },
    async closeAll() {
      ending = true
      for (const window of [...open]) window.destroy()
      await browser.close()
    },
    on: events.on as WindowDesk['on'],
  }
}
