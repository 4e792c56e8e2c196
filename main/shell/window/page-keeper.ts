// Keeps a page in a window for as long as the application wants: opens it, prepares it for the bridge, and opens another one
// when it is gone without the application's consent.

import { ORIGIN } from '../browser/origin'
import type { Answer, Crash, Page } from '../browser/page'
import type { PageEvent, WindowOptions } from '../types'
import { ownDocument, serveFile } from './files'
import { createHeartbeat } from './heartbeat'
import { loadFailure, tellMessages } from './page-events'
import type { Talk } from './talk'

interface PageKeeperContext {
  talk: Talk
  /** Opens an empty window, perhaps in place of one that crashed; null: there is to be none any more. */
  openPage(hasCrashed: boolean): Promise<Page | null>
  /** Opens an address that isn't one of the screens'. */
  outside(url: string): void
  tell(event: PageEvent): void
  /** Asks the application. False: it wants to keep the window. */
  mayClose(): boolean
  /** The page is gone. Another one may follow. */
  pageClosed(): void
  /** The window is gone for good. */
  ended(): void
}

interface PageKeeper {
  open(): void
  /** Closes the window without asking. */
  close(): void
  /** Null before the window is open, and while it is opened again. */
  page(): Page | null
  /** The page's own address, with its "#…" route. */
  address(): string
  /** The window is open, and its page hasn't crashed. */
  isAlive(): boolean
  isCrashed(): boolean
  /** To be called when the page has loaded, for the first time or again. */
  loaded(): void
  bridgeFailed(error: unknown): void
}

export function createPageKeeper(options: WindowOptions, context: PageKeeperContext): PageKeeper {
  const { talk, tell } = context
  const startAddress = options.devServer ?? `${ORIGIN}/index.html`
  let address = startAddress
  let page: Page | null = null
  /** The page is gone, and its window is still there. */
  let isCrashed = false
  /** The page is on its way to another, or loads again. */
  let isLoading = false
  /** The window is certain to close, and nobody is asked any more. */
  let isClosing = false
  let hasEnded = false

  const heartbeat = createHeartbeat(() => (isCrashed ? null : page), tell)
  const bridgeFailed = (error: unknown) => tell({ type: 'bridge-error', file: 'page.js', error })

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
      // Only then is the page led to the screens: while it is on its way to another page, the browser may hold back all that is
      // sent to it, the bridge too.
      await prepare(opened)
      const { errorText } = await opened.session.send('Page.navigate', { url: address })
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
      if (!isLoading && !isClosing) isClosing = context.mayClose()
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

  /**
   * Answers what the page asks the network for: its document, its files, and messages of the bridge that are too long to be sent
   * ("letters").
   */
  async function answer(url: string, isDocument: boolean): Promise<Answer> {
    if (!isDocument) return talk.letter(url) ?? serveFile(options.files, new URL(url).pathname)
    const document = ownDocument(url, options)
    if (document) return document
    context.outside(url)
    return 'refuse'
  }

  function crashed(crash: Crash): void {
    isCrashed = true
    tell({ type: 'gone', ...crash })
  }

  function closed(crash: Crash | null): void {
    page = null
    talk.end()
    context.pageClosed()
    if (crash && !isClosing) crashed(crash)

    // A person closed it, or the browser failed: the application may want to keep it, and a failure is no wish.
    const staysOpen = !isClosing && (crash !== null || !context.mayClose())
    if (staysOpen) void open({ afterCrash: crash !== null })
    else finish()
  }

  function finish(): void {
    if (hasEnded) return
    hasEnded = true
    heartbeat.stop()
    context.ended()
  }

  return {
    open: () => void open({ afterCrash: false }),
    close() {
      isClosing = true
      if (page) page.close()
      else finish()
    },
    page: () => page,
    address: () => address,
    isAlive: () => !hasEnded && !isCrashed,
    isCrashed: () => isCrashed,
    loaded() {
      isCrashed = false
      heartbeat.reset()
    },
    bridgeFailed,
  }
}

/** "#0B1220" as the browser wants it. */
function rgb(color: string): { r: number; g: number; b: number } {
  const parts = color.match(/[0-9a-f]{2}/gi) ?? []
  const [r = 0, g = 0, b = 0] = parts.map(part => Number.parseInt(part, 16))
  return { r, g, b }
}
