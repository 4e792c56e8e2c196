// One window of the application: opens its page, keeps it open for as long as the application wants, and tells what
// happens to it.

import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { type BridgeDesk, parseFromPage } from '../bridge'
import { type Answer, type Crash, ORIGIN, type Page } from '../browser/browser'
import { createEmitter } from '../emitter'
import type { Cancel, PageEvent, ShellWindow, WindowOptions } from '../types'
import { developmentPage, serveFile } from './files'
import { connectPage, type PageNames, type PageReport, type ToPage, watchPage } from './page'
import { consoleEvent, exceptionEvent, loadFailure, logEvent } from './page-events'

const WORLD = 'plovin-shell'
/** A longer text reaches the page sooner when the page fetches it than when it is sent. */
const LETTER_LENGTH = 50_000
const PING_MS = 5000
/** Half a minute of unanswered pings. */
const UNRESPONSIVE = 6

export interface WindowContext {
  desk: BridgeDesk
  bridgeScript: string
  /** Opens an empty window; null: there is to be none any more. */
  openPage(): Promise<Page | null>
  report(window: AppWindow, facts: PageReport): void
  outside(url: string): void
  /** The window is gone for good. */
  ended(window: AppWindow): void
}

export interface AppWindow extends ShellWindow {
  /** Asks the listeners of `close`; false when one of them keeps the window. */
  mayClose(): boolean
  /** Closes without asking. */
  destroy(): void
  bounds(): Promise<Protocol.Browser.Bounds | undefined>
  /** Where the files are that the script gives, which the page itself never learns. */
  chosenPaths(script: string): Promise<string[]>
}

/** One load of the page. What belongs to an earlier one is dropped. */
interface Load {
  /** The page's script world, and the shell's own beside it. */
  page?: number
  shell?: number
}

export function createWindow(id: number, options: WindowOptions, context: WindowContext): AppWindow {
  const events = createEmitter<{ close: [Cancel]; closed: []; page: [PageEvent]; loaded: [] }>()
  const start = options.devServer ?? `${ORIGIN}/index.html`
  const names: PageNames = { post: randomUUID(), inbox: randomUUID(), letters: `${ORIGIN}/${randomUUID()}/` }
  const letters = new Map<string, string>()
  const state = {
    url: start,
    navigating: false,
    closing: false,
    ended: false,
    crashed: false,
    held: false,
    unanswered: 0,
  }
  const view = { focused: false, minimized: false }
  let page: Page | null = null
  let load: Load = {}
  let prepared: Promise<unknown> = Promise.resolve()

  const window: AppWindow = {
    id,
    get url() {
      return state.url
    },
    isAlive: () => !state.ended && !state.crashed,
    isVisible: () => page !== null && !view.minimized,
    isMinimized: () => view.minimized,
    isFocused: () => view.focused,
    async bringForward() {
      await loaded()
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
      if (load.shell) void run(`holdClose(${held})`).catch(() => {})
    },
    push: (channel, value) => deliver({ channel, value }, load),
    evaluate: (script, timeoutMs) =>
      within(
        timeoutMs,
        loaded()
          .then(() => run(script))
          .then(({ value }) => value),
      ),
    async capture() {
      if (!page || state.crashed) return new Uint8Array()
      // The picture comes as bytes; the published types know the JSON form only.
      const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
      return data as unknown as Uint8Array
    },
    bounds: async () => page?.bounds(),
    chosenPaths,
    on: events.on as ShellWindow['on'],
  }

  async function open(): Promise<void> {
    const opened = await context.openPage()
    if (!opened || state.ended) {
      opened?.close()
      if (!state.ended) finish()
      return
    }
    page = opened
    page.answer = answer
    page.closed = closed
    page.crashed = crash => {
      state.crashed = true
      events.emit('page', { type: 'gone', ...crash })
    }
    if (state.closing) return page.close()
    try {
      prepared = prepare(page)
      const { errorText } = await page.session.send('Page.navigate', { url: state.url })
      await prepared
      if (errorText) events.emit('page', loadFailure(errorText, state.url))
      // Nobody should get back to the empty page that the window began with.
      page.session.tell('Page.resetNavigationHistory')
    } catch (error) {
      // When the page is gone, `closed` deals with it.
      if (opened.isOpen) events.emit('page', { type: 'bridge-error', file: 'page.js', error })
    }
  }

  function prepare({ session, target }: Page): Promise<unknown> {
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      if (auxData?.frameId !== target) return
      if (auxData.isDefault) load.page = id
      else if (name === WORLD) {
        load.shell = id
        state.crashed = false
        if (state.held) window.holdsClose(true)
        events.emit('loaded')
      }
    })
    session.on('Runtime.executionContextsCleared', () => {
      load = {}
      letters.clear()
    })
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (executionContextId === load.page) void hear(payload)
      else if (executionContextId === load.shell) learn(JSON.parse(payload))
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === target && frame.url.startsWith(start))
        state.url = frame.url + (frame.urlFragment ?? '')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === target) state.url = url
    })
    session.on('Page.frameStartedNavigating', () => {
      state.navigating = true
    })
    session.on('Page.frameStoppedLoading', () => {
      state.navigating = false
    })
    // The browser asks whether to leave the page, for a reload too, which no work is lost by.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      if (!state.navigating) state.closing ||= window.mayClose()
      session.tell('Page.handleJavaScriptDialog', { accept: state.navigating || state.closing })
    })
    session.on('Page.windowOpen', ({ url }) => context.outside(url))
    session.on('Runtime.consoleAPICalled', event => events.emit('page', consoleEvent(event)))
    session.on('Runtime.exceptionThrown', event => events.emit('page', exceptionEvent(event)))
    session.on('Log.entryAdded', event => {
      // The page's policy keeps scripts and its own origin on purpose; the browser remarks on it at every load.
      if (!event.entry.text.includes('escape its sandboxing')) events.emit('page', logEvent(event))
    })

    const platform = JSON.stringify(process.platform)
    const own = JSON.stringify(names)
    const bridge = `() => {${context.bridgeScript}\n;return bridgeScript}`
    return Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Runtime.addBinding', { name: names.post }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${connectPage})(${own}, ${platform}, ${bridge})`,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${watchPage})(${own})`,
        worldName: WORLD,
      }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb(options.background) }),
    ])
  }

  /** Answers what the page asks the network for. Its document waits until the bridge is in. */
  async function answer(url: string, isDocument: boolean): Promise<Answer> {
    if (url.startsWith(names.letters)) return letter(url.slice(names.letters.length))
    if (!isDocument) return serveFile(options.files, new URL(url).pathname)
    await prepared
    if (options.devServer && url.startsWith(options.devServer)) return developmentPage(url)
    if (url.split(/[?#]/)[0] === `${ORIGIN}/index.html`) return serveFile(options.files, 'index.html')
    context.outside(url)
    return 'refuse'
  }

  function letter(key: string): Answer {
    const text = letters.get(key)
    letters.delete(key)
    return {
      status: text === undefined ? 404 : 200,
      // A page of the development server has another origin.
      headers: { 'content-type': 'application/json', 'access-control-allow-origin': '*' },
      body: Buffer.from(text ?? ''),
    }
  }

  async function hear(payload: string): Promise<void> {
    const asked = load
    const message = parseFromPage(payload)
    if (!message) return
    if ('broken' in message) {
      events.emit('page', { type: 'bridge-error', file: 'page.js', error: message.broken })
      return
    }
    const reply = await context.desk.answer(window, message)
    if (!reply) return
    try {
      deliver(reply, asked)
    } catch (error) {
      deliver({ id: message.id!, failure: `The answer can't cross the bridge: ${error}` }, asked)
    }
  }

  function deliver(message: ToPage, to: Load): void {
    if (!page?.isOpen || !to.shell || to !== load || state.crashed) return
    let detail = JSON.stringify(message)
    if (detail.length > LETTER_LENGTH) {
      const key = randomUUID()
      letters.set(key, detail)
      detail = JSON.stringify({ letter: key })
    }
    page.session.tell('Runtime.callFunctionOn', {
      executionContextId: to.shell,
      functionDeclaration: 'function (type, detail) { dispatchEvent(new CustomEvent(type, { detail })) }',
      arguments: [{ value: names.inbox }, { value: detail }],
      silent: true,
    })
  }

  function learn(facts: PageReport): void {
    if (facts.focused !== undefined) view.focused = facts.focused
    if (facts.visible !== undefined || facts.resized) void checkBounds()
    if (facts.outside) context.outside(facts.outside)
    context.report(window, facts)
  }

  /** The browser knows no smallest size for a window, so a window that became too small grows back. */
  async function checkBounds(): Promise<void> {
    const { minWidth, minHeight } = options
    const bounds = await page?.bounds().catch(() => null)
    if (!bounds) return
    const { windowState, width = minWidth, height = minHeight } = bounds
    view.minimized = windowState === 'minimized'
    if (windowState === 'normal' && (width < minWidth || height < minHeight))
      await page?.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) })
  }

  function closed(crash: Crash | null): void {
    page = null
    load = {}
    Object.assign(view, { focused: false, minimized: false })
    if (crash && !state.closing) events.emit('page', { type: 'gone', ...crash })
    // A person closed it, or the browser failed: the application may want to keep it, and a failure is no wish.
    if (!state.closing && (crash || !window.mayClose())) void open()
    else finish()
  }

  function finish(): void {
    if (state.ended) return
    state.ended = true
    clearInterval(pinging)
    context.ended(window)
    events.emit('closed')
  }

  /** Resolves when the page has loaded far enough to be asked something. */
  function loaded(): Promise<void> {
    if (load.shell) return Promise.resolve()
    return new Promise(resolve => {
      const off = events.on('loaded', () => {
        off()
        resolve()
      })
    })
  }

  async function run(script: string, returnByValue = true): Promise<Protocol.Runtime.RemoteObject> {
    if (!page) throw new Error('The window has no page.')
    const { result, exceptionDetails } = await page.session.send('Runtime.evaluate', {
      expression: script,
      contextId: load.shell,
      awaitPromise: true,
      returnByValue,
      // Some of what scripts do is only allowed after a click, such as writing to the clipboard.
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }

  async function chosenPaths(script: string): Promise<string[]> {
    await loaded()
    const { objectId } = await run(script, false)
    if (!page || !objectId) return []
    const { session } = page
    const { result } = await session.send('Runtime.getProperties', { objectId, ownProperties: true })
    const files = result.flatMap(({ value }) => (value?.className === 'File' ? [value.objectId!] : []))
    const found = files.map(file => session.send('DOM.getFileInfo', { objectId: file }))
    return (await Promise.all(found)).map(({ path }) => path)
  }

  const pinging = setInterval(() => {
    if (!page || state.crashed) return
    if (++state.unanswered === UNRESPONSIVE) events.emit('page', { type: 'unresponsive' })
    page.session.send('Runtime.evaluate', { expression: '0' }).then(
      () => {
        if (state.unanswered >= UNRESPONSIVE) events.emit('page', { type: 'responsive' })
        state.unanswered = 0
      },
      () => {},
    )
  }, PING_MS)
  pinging.unref()

  void open()
  return window
}

async function within<T>(ms: number, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`The page did not answer within ${ms} ms.`)), ms)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}

/** "#0B1220" as the browser wants it. */
function rgb(color: string): { r: number; g: number; b: number } {
  const [r = 0, g = 0, b = 0] = (color.match(/[0-9a-f]{2}/gi) ?? []).map(part => Number.parseInt(part, 16))
  return { r, g, b }
}
