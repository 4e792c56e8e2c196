// The browser that shows the application's windows: started with the first of them, ended with the last (on macOS,
// as is usual there, it stays). Each window is one page; what a page asks the network for is answered by its owner.

import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { type BrowserCommand, browserArguments, freeProfile, windowArguments } from './command'
import { type Connection, connect } from './connection'
import { type Answer, type Crash, createPage, type Look, type OpenPage, type Page } from './page'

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
  open(look: Look): Promise<Page>
  /** The browser's own session, while it runs. */
  session(): Connection | null
  pid(): number | null
  version(): Protocol.Browser.GetVersionResponse | null
  /** Closes all windows without asking, and ends the browser. */
  close(): Promise<void>
}

interface Running {
  child: ChildProcess
  connection: Connection
  command: BrowserCommand
  exited: Promise<Crash>
  leaving: boolean
}

const OPENING_MS = 30_000
const CLOSING_MS = 3000
const NO_DISPLAY =
  'There is no display to open the window on. Start Plovin Arbenza from a desktop, or under "xvfb-run -a".'
/** What the browser ends with where the display is gone, or another user's. */
const NO_WAY_IN = /platform failed to initialize|failed to initialize wayland/i

/** No window can open any more, however often it is tried. */
export class ClosedDisplay extends Error {
  constructor() {
    const display = process.env.WAYLAND_DISPLAY || process.env.DISPLAY
    super(
      `The display ${display} can’t be opened. Start Plovin Arbenza from a desktop of your own, or under "xvfb-run -a".`,
    )
  }
}

/** The screens' origin: a name that never resolves. Their local storage hangs on it, so it never changes. */
export const ORIGIN = 'https://plovin-arbenza.invalid'

/**
 * What a window opens with, and soon leaves. Since it belongs to the screens' origin, the browser
 * starts the process that the screens then run in; after any other page they would wait for a second one.
 */
const FIRST_ADDRESS = `${ORIGIN}/`

/** Until its own page is there, a window would be white, with this address as its title. */
const FIRST_PAGE = `<!doctype html><meta charset="utf-8"><title>Plovin Arbenza</title>
<style>:root { color-scheme: dark; background: #0b1220 }</style>`

export function createBrowser(options: BrowserOptions): Browser {
  const { staysWithoutWindow } = options
  const pages = new Map<string, OpenPage>()
  /** Windows on their way, by the mark in their first address. */
  const expected = new Map<string, (page: Page) => void>()
  const emptyWindows = new Set<string>()
  let starting: Promise<Running> | null = null
  let running: Running | null = null
  let version: Protocol.Browser.GetVersionResponse | null = null

  async function open(look: Look): Promise<Page> {
    if (running?.leaving) await running.exited
    const mark = randomUUID()
    const page = new Promise<Page>(resolve => expected.set(mark, resolve))
    const first = !starting
    starting ??= start(`${FIRST_ADDRESS}#${mark}`, look)
    try {
      const browser = await starting
      if (!first) await openAnother(browser, `${FIRST_ADDRESS}#${mark}`, look)
      const lost = browser.exited.then(({ reason }) => {
        if (NO_WAY_IN.test(reason)) throw new ClosedDisplay()
        throw new Error(`${browser.command.program} ended before it showed a window: ${reason}`)
      })
      const opened = await Promise.race([page, lost, tooLate(OPENING_MS)])
      // The size on the command line counts for the first window only.
      if (!first) await opened.setBounds({ width: look.width, height: look.height })
      return opened
    } finally {
      expected.delete(mark)
    }
  }

  async function start(page: string, look: Look): Promise<Running> {
    try {
      const program = options.findProgram()
      if (!options.headless && !hasDisplay()) throw new Error(NO_DISPLAY)
      const command: BrowserCommand = {
        program,
        profile: await freeProfile(options.userData, program),
        page,
        width: look.width,
        height: look.height,
        headless: options.headless,
        debugPort: options.debugPort,
        root: process.getuid?.() === 0,
      }
      const child = spawn(program, browserArguments(command), {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        // On Linux, what a window shows before the browser draws anything comes from the desktop's theme, which may be light.
        env: { ...process.env, GTK_THEME: 'Adwaita:dark' },
        // Ctrl+C in a terminal is for us: the browser must not close its windows before anybody was asked.
        detached: process.platform !== 'win32',
      })
      return begin(child, command)
    } catch (error) {
      starting = null
      throw error
    }
  }

  function begin(child: ChildProcess, command: BrowserCommand): Running {
    const [, , errors, input, output] = child.stdio
    const connection = connect(input as never, output as never)
    let complaint = ''
    errors?.on('data', (text: Buffer) => {
      complaint = `${complaint}${text}`.slice(-2000)
    })
    const exited = new Promise<Crash>(resolve => {
      child.once('error', error => resolve({ reason: error.message, code: null }))
      child.once('exit', (code, signal) => {
        const lines = complaint.trim().split('\n')
        // Where there is no message bus, it complains about that, too.
        const said = lines.find(line => NO_WAY_IN.test(line)) ?? lines.at(-1)
        resolve({ reason: signal ?? (said || 'it didn’t say why'), code })
      })
    })
    const browser: Running = { child, connection, command, exited, leaving: false }
    running = browser
    void exited.then(crash => {
      running = starting = null
      // Browsers that fail end with another code, or by a signal.
      const isWished = staysWithoutWindow && crash.code === 0 && !browser.leaving && version !== null
      for (const page of [...pages.values()]) remove(page.target, isWished ? null : crash)
      if (isWished) options.ended()
    })

    connection.on('Fetch.requestPaused', request => void answer(connection, request))
    connection.on('Target.attachedToTarget', event => attached(connection, event))
    connection.on('Target.detachedFromTarget', ({ sessionId }) => {
      for (const page of pages.values()) {
        if (page.sessionId === sessionId) remove(page.target, null)
      }
    })
    connection.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      pages.get(targetId)?.crashed({ reason: status, code: errorCode }),
    )
    connection.tell('Fetch.enable', {
      patterns: [{ urlPattern: `${ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
    })
    connection.tell('Browser.grantPermissions', {
      origin: ORIGIN,
      permissions: ['clipboardSanitizedWrite', 'notifications', 'idleDetection'],
    })
    connection.tell('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
    connection.tell('Target.setAutoAttach', {
      autoAttach: true,
      flatten: true,
      waitForDebuggerOnStart: false,
    })
    void connection.send('Browser.getVersion').then(
      facts => {
        version = facts
      },
      () => {},
    )
    return browser
  }

  /** The browser draws its plain application window only for a start of its program, so it is started once more. */
  async function openAnother(browser: Running, page: string, look: Look): Promise<void> {
    const { command, connection } = browser
    if (command.headless) {
      await connection.send('Target.createTarget', { url: page, newWindow: true })
      return
    }
    const { width, height } = look
    const helper = spawn(command.program, windowArguments({ ...command, page, width, height }), {
      stdio: 'ignore',
    })
    helper.once('error', () => {})
    // Were the running browser to end right now, the helper would become a browser that nobody controls.
    void browser.exited.then(() => helper.kill())
  }

  function attached(
    connection: Connection,
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
  ): void {
    if (targetInfo.type !== 'page' || targetInfo.url.startsWith('devtools:')) return
    const { targetId, url } = targetInfo
    const opened = expected.get(url.slice(url.lastIndexOf('#') + 1))
    if (opened) {
      const page = createPage(connection, targetId, sessionId)
      pages.set(targetId, page)
      opened(page)
    } else {
      // Whoever clicks a link with a key held wants its address, but not the start page of an empty window.
      if (url.startsWith('chrome:')) emptyWindows.add(targetId)
      connection.tell('Target.closeTarget', { targetId })
      if (staysWithoutWindow && !pages.size && !expected.size) options.activated()
    }
  }

  function remove(target: string, crash: Crash | null): void {
    const page = pages.get(target)
    if (!page) return
    page.isOpen = false
    pages.delete(target)
    if (!staysWithoutWindow && !pages.size && !expected.size) void close()
    page.closed(crash)
  }

  async function answer(connection: Connection, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, frameId, resourceType } = event
    const isDocument = resourceType === 'Document'
    const page = pages.get(frameId)
    if (request.url === FIRST_ADDRESS) {
      connection.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        body: Buffer.from(FIRST_PAGE) as unknown as string,
        responseHeaders: [{ name: 'content-type', value: 'text/html' }],
      })
      return
    }
    const reply = await page?.answer(request.url, isDocument).catch((): Answer => 'refuse')
    if (!reply || reply === 'refuse') {
      if (!page && isDocument && !emptyWindows.has(frameId)) options.outside(request.url)
      connection.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else if (reply === 'let go') {
      connection.tell('Fetch.continueRequest', { requestId })
    } else {
      connection.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: reply.status,
        responseHeaders: Object.entries(reply.headers).map(([name, value]) => ({ name, value })),
        // Bytes travel as they are; the published types know the JSON form only.
        body: reply.body as unknown as string,
      })
    }
  }

  async function close(): Promise<void> {
    const browser = running ?? (await starting?.catch(() => null))
    if (!browser) return
    browser.leaving = true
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

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

function tooLate(ms: number): Promise<never> {
  return new Promise((_, reject) => {
    setTimeout(() => reject(new Error('The browser did not open the window.')), ms).unref()
  })
}
