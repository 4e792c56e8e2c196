// One window of the application: opens its page, keeps it open for as long as the application wants, and tells what
// happens to it.

import type { Protocol } from 'devtools-protocol'
import type { BridgeDesk } from '../bridge'
import { ORIGIN } from '../browser/origin'
import type { Answer, Crash, Page } from '../browser/page'
import { createEmitter } from '../emitter'
import type { Cancel, PageEvent, ShellWindow, WindowOptions } from '../types'
import { developmentPage, serveFile } from './files'
import { createHeartbeat } from './heartbeat'
import type { PageReport } from './page'
import { loadFailure, tellMessages } from './page-events'
import { createTalk, type Talk } from './talk'

/** How long the page may take to take in that closing has to ask first. */
const HOLD_MS = 5000

interface WindowContext {
  desk: BridgeDesk
  bridgeScript: string
  /** Opens an empty window, perhaps in place of one that crashed; null: there is to be none any more. */
  openPage(hasCrashed: boolean): Promise<Page | null>
  report(facts: PageReport): void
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
  const tell = (event: PageEvent) => events.emit('page', event)
  const startAddress = options.devServer ?? `${ORIGIN}/index.html`
  let address = startAddress
  let isFocused = false
  let isMinimized = false

  /** Null before the window is open, and while it is opened again. */
  let page: Page | null = null
  /** Resolves when the bridge is in the page. */
  let prepared: Promise<unknown> = Promise.resolve()
  /** The page is gone, and its window is still there. */
  let isCrashed = false
  /** Work is in flight, so closing has to ask first. */
  let isHeld = false
  /** The page is on its way to another, or loads again. */
  let isLoading = false
  /** The window is certain to close, and nobody is asked any more. */
  let isClosing = false
  let hasEnded = false

  const heartbeat = createHeartbeat(() => (isCrashed ? null : page), tell)
  const bridgeFailed = (error: unknown) => tell({ type: 'bridge-error', file: 'page.js', error })
  const talk = createTalk({
    desk: context.desk,
    bridgeScript: context.bridgeScript,
    window: () => window,
    loaded() {
      isCrashed = false
      heartbeat.reset()
      if (isHeld) window.holdsClose(true)
    },
    report: learn,
    failed: bridgeFailed,
  })

  const window: AppWindow = {
    id,
    get url() {
      return address
    },
    isAlive: () => !hasEnded && !isCrashed,
    isVisible: () => page !== null && !isMinimized,
    isMinimized: () => isMinimized,
    isFocused: () => isFocused,
    async bringForward() {
      if (isMinimized) await page?.setBounds({ windowState: 'normal' })
      await page?.session.send('Page.bringToFront')
    },
    close() {
      if (window.mayClose()) window.destroy()
    },
    mayClose: () => events.allows('close'),
    destroy() {
      isClosing = true
      if (page) page.close()
      else finish()
    },
    holdsClose(hold) {
      isHeld = hold
      talk.evaluate(`holdClose(${hold})`, HOLD_MS).catch(() => {}) // the next load gets it anyway
    },
    push: (channel, value) => {
      if (window.isAlive()) talk.push(channel, value)
    },
    evaluate: talk.evaluate,
    async capture() {
      if (!page || isCrashed) return new Uint8Array()
      // The picture comes as bytes; the published types know the JSON form only.
      const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
      return data as unknown as Uint8Array
    },
    bounds: async () => page?.bounds(),
    chosenPaths: talk.chosenPaths,
    on: events.on as ShellWindow['on'],
  }

  async function open({ afterCrash }: { afterCrash: boolean }): Promise<void> {
    const opened = await context.openPage(afterCrash)
    if (!opened || hasEnded) {
      opened?.close()
      finish()
      return
    }

    page = opened
    opened.answer = answer
    opened.crashed = crashed
    opened.closed = closed
    if (isClosing) {
      opened.close()
      return
    }

    try {
      prepared = prepare(opened)
      prepared.catch(() => {}) // met below, unless the page is gone before
      const { errorText } = await opened.session.send('Page.navigate', { url: address })
      await prepared
      if (errorText) tell(loadFailure(errorText, address))
      // Nobody should get back to the empty page that the window began with.
      page?.session.tell('Page.resetNavigationHistory')
    } catch (error) {
      // When the page is gone, `closed` deals with it.
      if (opened.isOpen) bridgeFailed(error)
    }
  }

  function prepare({ session, target }: Page): Promise<unknown> {
    session.on('Page.frameNavigated', ({ frame }) => {
      const isOwnPage = frame.id === target && frame.url.startsWith(startAddress)
      if (isOwnPage) address = frame.url + (frame.urlFragment ?? '')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === target) address = url
    })
    session.on('Page.frameStartedNavigating', () => {
      isLoading = true
    })
    session.on('Page.frameStoppedLoading', () => {
      isLoading = false
    })
    // While work is in flight the browser asks before it closes the page. It also asks before it loads the page again,
    // which costs no work.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      if (!isLoading && !isClosing) isClosing = window.mayClose()
      session.tell('Page.handleJavaScriptDialog', { accept: isLoading || isClosing })
    })
    session.on('Page.windowOpen', ({ url }) => context.outside(url))
    tellMessages(session, tell)

    return Promise.all([
      session.send('Page.enable'),
      session.send('Log.enable'),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb(options.background) }),
      talk.begin({ session, target }),
    ])
  }

  /** Answers what the page asks the network for. Its document waits until the bridge is in. */
  async function answer(url: string, isDocument: boolean): Promise<Answer> {
    if (!isDocument) return talk.letter(url) ?? serveFile(options.files, new URL(url).pathname)
    await prepared
    if (options.devServer && url.startsWith(options.devServer)) return developmentPage(url)
    if (url.split(/[?#]/)[0] === `${ORIGIN}/index.html`) return serveFile(options.files, 'index.html')
    context.outside(url)
    return 'refuse'
  }

  function learn(facts: PageReport): void {
    if (facts.focused !== undefined) isFocused = facts.focused
    if (facts.visible !== undefined || facts.resized) void checkBounds()
    if (facts.outside) context.outside(facts.outside)
    context.report(facts)
  }

  /** The browser knows no smallest size for a window, so a window that became too small grows back. */
  async function checkBounds(): Promise<void> {
    const { minWidth, minHeight } = options
    const bounds = await page?.bounds().catch(() => null)
    if (!bounds) return
    const { windowState, width = minWidth, height = minHeight } = bounds
    isMinimized = windowState === 'minimized'
    if (windowState === 'normal' && (width < minWidth || height < minHeight)) {
      await page?.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) })
    }
  }

  function crashed(crash: Crash): void {
    isCrashed = true
    tell({ type: 'gone', ...crash })
  }

  function closed(crash: Crash | null): void {
    page = null
    talk.end()
    isFocused = false
    isMinimized = false
    if (crash && !isClosing) crashed(crash)

    // A person closed it, or the browser failed: the application may want to keep it, and a failure is no wish.
    const staysOpen = !isClosing && (crash !== null || !window.mayClose())
    if (staysOpen) void open({ afterCrash: crash !== null })
    else finish()
  }

  function finish(): void {
    if (hasEnded) return
    hasEnded = true
    heartbeat.stop()
    context.ended(window)
    events.emit('closed')
  }

  void open({ afterCrash: false })
  return window
}

/** "#0B1220" as the browser wants it. */
function rgb(color: string): { r: number; g: number; b: number } {
  const parts = color.match(/[0-9a-f]{2}/gi) ?? []
  const [r = 0, g = 0, b = 0] = parts.map(part => Number.parseInt(part, 16))
  return { r, g, b }
}
