// One window of the application: opens its page, keeps it open for as long as the application wants, and tells what
// happens to it.

import type { Protocol } from 'devtools-protocol'
import type { BridgeDesk } from '../bridge'
import { ORIGIN } from '../browser/browser'
import type { Answer, Crash, Page } from '../browser/page'
import { createEmitter } from '../emitter'
import type { Cancel, PageEvent, ShellWindow, WindowOptions } from '../types'
import { developmentPage, serveFile } from './files'
import type { PageReport } from './page'
import { consoleEvent, exceptionEvent, loadFailure, logEvent } from './page-events'
import { createTalk, type Talk } from './talk'

const PING_MS = 5000
/** Half a minute of unanswered pings. */
const UNRESPONSIVE = 6

interface WindowContext {
  desk: BridgeDesk
  bridgeScript: string
  /** Opens an empty window, perhaps in place of one that crashed; null: there is to be none any more. */
  openPage(crashed: boolean): Promise<Page | null>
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
  const start = options.devServer ?? `${ORIGIN}/index.html`
  const view = { url: start, focused: false, minimized: false }
  /** `leaving`: the page is on its way to another or loads again. `closing`: nobody is asked any more. */
  const state = { crashed: false, held: false, leaving: false, closing: false, ended: false }
  let page: Page | null = null
  let prepared: Promise<unknown> = Promise.resolve()
  let unanswered = 0

  const bridgeFailed = (error: unknown) =>
    events.emit('page', { type: 'bridge-error', file: 'page.js', error })
  const talk = createTalk({
    desk: context.desk,
    bridgeScript: context.bridgeScript,
    window: () => window,
    loaded() {
      state.crashed = false
      unanswered = 0
      if (state.held) window.holdsClose(true)
    },
    report: learn,
    failed: bridgeFailed,
  })

  const window: AppWindow = {
    id,
    get url() {
      return view.url
    },
    isAlive: () => !state.ended && !state.crashed,
    isVisible: () => page !== null && !view.minimized,
    isMinimized: () => view.minimized,
    isFocused: () => view.focused,
    async bringForward() {
      if (view.minimized) await page?.setBounds({ windowState: 'normal' })
      await page?.session.send('Page.bringToFront')
    },
    close() {
      if (window.mayClose()) window.destroy()
    },
    mayClose: () => events.allows('close'),
    destroy() {
      state.closing = true
      if (page) page.close()
      else finish()
    },
    holdsClose(held) {
      state.held = held
      talk.evaluate(`holdClose(${held})`, PING_MS).catch(() => {}) // the next load gets it anyway
    },
    push: (channel, value) => {
      if (window.isAlive()) talk.push(channel, value)
    },
    evaluate: talk.evaluate,
    async capture() {
      if (!page || state.crashed) return new Uint8Array()
      // The picture comes as bytes; the published types know the JSON form only.
      const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
      return data as unknown as Uint8Array
    },
    bounds: async () => page?.bounds(),
    chosenPaths: talk.chosenPaths,
    on: events.on as ShellWindow['on'],
  }

  async function open(afterCrash = false): Promise<void> {
    const opened = await context.openPage(afterCrash)
    if (!opened || state.ended) {
      opened?.close()
      return finish()
    }
    page = Object.assign(opened, { answer, crashed, closed })
    if (state.closing) return page.close()
    try {
      prepared = prepare(page)
      prepared.catch(() => {}) // met below, unless the page is gone before
      const { errorText } = await page.session.send('Page.navigate', { url: view.url })
      await prepared
      if (errorText) events.emit('page', loadFailure(errorText, view.url))
      // Nobody should get back to the empty page that the window began with.
      page?.session.tell('Page.resetNavigationHistory')
    } catch (error) {
      // When the page is gone, `closed` deals with it.
      if (opened.isOpen) bridgeFailed(error)
    }
  }

  function prepare({ session, target }: Page): Promise<unknown> {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === target && frame.url.startsWith(start)) view.url = frame.url + (frame.urlFragment ?? '')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === target) view.url = url
    })
    session.on('Page.frameStartedNavigating', () => {
      state.leaving = true
    })
    session.on('Page.frameStoppedLoading', () => {
      state.leaving = false
    })
    // While work is in flight the browser asks before it closes the page. It also asks before it loads the page again,
    // which costs no work.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      if (!state.leaving) state.closing ||= window.mayClose()
      session.tell('Page.handleJavaScriptDialog', { accept: state.leaving || state.closing })
    })
    session.on('Page.windowOpen', ({ url }) => context.outside(url))
    session.on('Runtime.consoleAPICalled', event => events.emit('page', consoleEvent(event)))
    session.on('Runtime.exceptionThrown', event => events.emit('page', exceptionEvent(event)))
    session.on('Log.entryAdded', event => {
      // The page's policy keeps scripts and its own origin on purpose; the browser remarks on it at every load.
      if (!event.entry.text.includes('escape its sandboxing')) events.emit('page', logEvent(event))
    })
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
    if (facts.focused !== undefined) view.focused = facts.focused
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
    view.minimized = windowState === 'minimized'
    if (windowState === 'normal' && (width < minWidth || height < minHeight)) {
      await page?.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) })
    }
  }

  function crashed(crash: Crash): void {
    state.crashed = true
    events.emit('page', { type: 'gone', ...crash })
  }

  function closed(crash: Crash | null): void {
    page = null
    talk.end()
    view.focused = false
    view.minimized = false
    if (crash && !state.closing) crashed(crash)
    // A person closed it, or the browser failed: the application may want to keep it, and a failure is no wish.
    if (!state.closing && (crash || !window.mayClose())) void open(crash !== null)
    else finish()
  }

  function finish(): void {
    if (state.ended) return
    state.ended = true
    clearInterval(pinging)
    context.ended(window)
    events.emit('closed')
  }

  const pinging = setInterval(() => {
    if (!page || state.crashed) return
    if (++unanswered === UNRESPONSIVE) events.emit('page', { type: 'unresponsive' })
    page.session.send('Runtime.evaluate', { expression: '0' }).then(
      () => {
        if (unanswered >= UNRESPONSIVE) events.emit('page', { type: 'responsive' })
        unanswered = 0
      },
      () => {},
    )
  }, PING_MS)
  pinging.unref()

  void open()
  return window
}

/** "#0B1220" as the browser wants it. */
function rgb(color: string): { r: number; g: number; b: number } {
  const [r = 0, g = 0, b = 0] = (color.match(/[0-9a-f]{2}/gi) ?? []).map(part => Number.parseInt(part, 16))
  return { r, g, b }
}
