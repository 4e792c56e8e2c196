// The browser that shows the application's windows: started with the first of them, ended with the last (on macOS,
// as is usual there, it stays).

import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { freeProfile } from './command'
import type { Connection } from './connection'
import {
  failWithoutWindow,
  launchBrowser,
  openAnotherWindow,
  type RunningBrowser,
  requireDisplay,
} from './launch'
import { FIRST_ADDRESS } from './origin'
import type { Crash, Page, WindowSize } from './page'
import { createPages } from './pages'

interface BrowserOptions {
  findProgram(): string
  userData: string
  headless: boolean
  debugPort: number | null
  /** A page tried to open another page: it isn't opened, and this is the address. */
  outside(url: string): void
  /** As is usual on macOS, the browser outlives its last window. */
  staysWithoutWindow: boolean
  /** The browser's icon was clicked while it had no window. */
  activated(): void
  /** The user ended the browser itself, from its menu. */
  ended(): void
}

export interface Browser {
  open(size: WindowSize): Promise<Page>
  /** The browser's own session, while it runs. */
  session(): Connection | null
  pid(): number | null
  version(): Protocol.Browser.GetVersionResponse | null
  /** Closes all windows without asking, and ends the browser. */
  close(): Promise<void>
}

const OPENING_MS = 30_000
const CLOSING_MS = 3000

export function createBrowser(options: BrowserOptions): Browser {
  const { staysWithoutWindow } = options
  let starting: Promise<RunningBrowser> | null = null
  let running: RunningBrowser | null = null
  let version: Protocol.Browser.GetVersionResponse | null = null

  const pages = createPages({
    outside: options.outside,
    openedAlone() {
      if (staysWithoutWindow) options.activated()
    },
    lastClosed() {
      if (!staysWithoutWindow) void close()
    },
  })

  async function open(size: WindowSize): Promise<Page> {
    if (running?.isLeaving) await running.exited
    // By the mark at the end of its address, the page that opens for this call is told from others.
    const mark = randomUUID()
    const address = `${FIRST_ADDRESS}#${mark}`
    const expectedPage = pages.expect(mark)
    const isFirst = !starting
    if (!starting) {
      const attempt = start(address, size)
      starting = attempt
      // What has failed may go well the next time: the browser was away for its update, or the display wasn't there yet.
      attempt.catch(() => {
        if (starting === attempt) starting = null
      })
    }
    try {
      const browser = await starting
      if (!isFirst) await openAnotherWindow(browser, address, size)
      const page = await Promise.race([expectedPage, failWithoutWindow(browser), failAfter(OPENING_MS)])
      // The size on the command line counts for the first window only.
      if (!isFirst) await page.setBounds({ width: size.width, height: size.height })
      return page
    } finally {
      pages.expectNoLonger(mark)
    }
  }

  async function start(address: string, size: WindowSize): Promise<RunningBrowser> {
    const program = options.findProgram()
    if (!options.headless) requireDisplay()
    const browser = launchBrowser({
      program,
      profile: await freeProfile(options.userData, program),
      page: address,
      width: size.width,
      height: size.height,
      headless: options.headless,
      debugPort: options.debugPort,
      // As root, the browser only starts without its sandbox.
      root: process.getuid?.() === 0,
    })
    follow(browser)
    return browser
  }

  function follow(browser: RunningBrowser): void {
    running = browser
    void browser.exited.then(crash => ended(browser, crash))
    pages.follow(browser.connection)
    void browser.connection.send('Browser.getVersion').then(
      answer => {
        version = answer
      },
      () => {},
    )
  }

  function ended(browser: RunningBrowser, crash: Crash): void {
    running = null
    starting = null
    // Browsers that fail end with another code, by a signal, or before they have even told their version.
    const wasEndedByUser = staysWithoutWindow && crash.code === 0 && !browser.isLeaving && version !== null
    pages.browserEnded(wasEndedByUser ? null : crash)
    if (wasEndedByUser) options.ended()
  }

  async function close(): Promise<void> {
    const browser = running ?? (await starting?.catch(() => null))
    if (!browser) return
    browser.isLeaving = true
    browser.connection.tell('Browser.close')
    const killing = setTimeout(() => browser.child.kill('SIGKILL'), CLOSING_MS)
    await browser.exited
    clearTimeout(killing)
  }

  return {
    open,
    close,
    session: () => running?.connection ?? null,
    pid: () => running?.child.pid ?? null,
    version: () => version,
  }
}

function failAfter(ms: number): Promise<never> {
  return new Promise((_, reject) => {
    setTimeout(() => reject(new Error('The browser did not open the window.')), ms).unref()
  })
}
