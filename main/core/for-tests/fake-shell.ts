// A desktop shell without a browser, for tests of the code that stands on it. It keeps the real one's rules
// about who hears what in which order; what was shown or opened can be read from its records.

import { EventEmitter } from 'node:events'
import type { Cancel, Notice, Off, PageEvent, Shell, ShellWindow, WindowOptions } from '../../shell/types'

export interface FakeWindow extends ShellWindow {
  readonly pushed: [channel: string, value: unknown][]
  /** Whether closing it asks first. */
  held: boolean
  /** How often it was brought forward. */
  broughtForward: number
  state: { alive: boolean; visible: boolean; minimized: boolean; focused: boolean }
  emitPage(event: PageEvent): void
}

export interface ShownNotice {
  title: string
  body: string
  silent: boolean
  /** Does what the user or the system would do with the notice. */
  emit(event: 'click' | 'close' | 'failed', error?: string): void
}

export interface FakeShell extends Shell {
  readonly windows: Omit<Shell['windows'], 'all' | 'create'> & {
    all(): FakeWindow[]
    create(options?: WindowOptions): FakeWindow
  }
  /** What the system was asked to do: "openAddress https://…". */
  readonly done: string[]
  /** Answers of the dialogs, the next one first; without one a dialog counts as dismissed. */
  readonly answers: unknown[]
  readonly warnings: Parameters<Shell['dialogs']['warn']>[0][]
  readonly notices: Shell['notices'] & { shown: ShownNotice[]; supported: boolean }
  /** How many reasons keep the computer awake. */
  awake: number
  /** Whether the application has ended. */
  ended: boolean
  /** A request of a screen; rejects as it would there. */
  ask(channel: string, ...args: unknown[]): Promise<unknown>
  tell(channel: string, ...args: unknown[]): void
  emit(event: 'ready' | 'activate' | 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen'): void
  emit(event: 'second-instance', argv: string[]): void
  emit(event: 'open-url', url: string): void
}

export function fakeShell(userData: string): FakeShell {
  const events = new EventEmitter()
  const on = (event: string, run: (...args: never[]) => void): Off => {
    events.on(event, run as () => void)
    return () => void events.off(event, run as () => void)
  }
  const windows: FakeWindow[] = []
  const handlers = new Map<string, (from: ShellWindow, ...args: never[]) => unknown>()
  const listeners = new Map<string, (from: ShellWindow, ...args: never[]) => void>()
  const done: string[] = []
  const answers: unknown[] = []
  const warnings: FakeShell['warnings'] = []
  const shown: ShownNotice[] = []
  const act = async (action: string, target: string) => void done.push(`${action} ${target}`)
  const askingWindow = () => windows[0] ?? createWindow()
  let isReady = false
  let isQuitting = false

  function createWindow(): FakeWindow {
    const window = fakeWindow(windows.length + 1, () => {
      windows.splice(windows.indexOf(window), 1)
      if (!windows.length) events.emit('window-all-closed')
    })
    windows.push(window)
    events.emit('created', window)
    return window
  }

  const shell: FakeShell = {
    done,
    answers,
    warnings,
    awake: 0,
    ended: false,
    app: {
      name: 'Plovin Arbenza',
      version: '1.2.3',
      isPackaged: false,
      shellVersion: '1',
      runtimeVersion: process.versions.node,
      exePath: '/opt/plovin/plovin',
      path: name => (name === 'userData' ? userData : `${userData}/Downloads`),
      lockInstance: async () => true,
      registerScheme: async () => true,
      isReady: () => isReady,
      focus: async () => {},
      quit() {
        if (isQuitting || !isAllowed(events, 'before-quit')) return
        isQuitting = true
        for (const window of [...windows]) window.close()
        isQuitting = windows.length === 0
        if (!isQuitting) return
        events.emit('will-quit')
        shell.ended = true
      },
      exit(code) {
        throw new Error(`The application exited with code ${code}.`)
      },
      on(event: string, run: (...args: never[]) => void) {
        if (event === 'ready' && isReady) queueMicrotask(run as () => void)
        return on(event, run)
      },
    },
    windows: { create: createWindow, all: () => [...windows], focused: () => focused(windows), on },
    bridge: {
      handle(channel, run) {
        if (handlers.has(channel)) throw new Error(`${channel} has a handler already.`)
        handlers.set(channel, run)
      },
      listen: (channel, run) => void listeners.set(channel, run),
      broadcast: (channel, value) => {
        for (const window of windows) window.push(channel, value)
      },
    },
    dialogs: {
      openFiles: async () => (answers.shift() ?? []) as string[],
      chooseFolder: async () => (answers.shift() ?? null) as string | null,
      save: async () => (answers.shift() ?? null) as string | null,
      warn: async options => {
        warnings.push(options)
        const takenBack = new Promise(resolve =>
          options.signal?.addEventListener('abort', () => resolve(options.cancel)),
        )
        return ((await Promise.race([answers.shift(), takenBack])) ?? options.cancel) as number
      },
    },
    keyStore: {
      available: async () => true,
      isLocked: () => false,
      seal: async text => Buffer.from(`sealed:${Buffer.from(text).toString('base64')}`),
      open: async sealed => {
        const text = Buffer.from(sealed).toString()
        if (!text.startsWith('sealed:')) throw new Error('Not sealed here.')
        return Buffer.from(text.slice('sealed:'.length), 'base64').toString()
      },
    },
    notices: {
      shown,
      supported: true,
      isSupported: () => shell.notices.supported,
      create({ title, body, silent = false }): Notice {
        const noticeEvents = new EventEmitter()
        const emit: ShownNotice['emit'] = (event, error) => void noticeEvents.emit(event, error)
        return {
          show: () => void shown.push({ title, body, silent, emit }),
          on(event: string, run: (error?: string) => void) {
            noticeEvents.on(event, run)
            return () => void noticeEvents.off(event, run)
          },
        }
      },
    },
    power: {
      on,
      isIdle: () => false,
      keepAwake() {
        shell.awake++
        return () => void shell.awake--
      },
    },
    system: {
      openAddress: url => act('openAddress', url),
      reveal: path => act('reveal', path),
      openFolder: path => act('openFolder', path),
      copyText: text => act('copyText', text),
      isOnline: () => true,
      processes: async () => [],
      versions: () => ({ browser: null, scriptEngine: null }),
      locale: () => ({ locale: 'en-US', systemLocale: 'en-US', languages: ['en-US'] }),
    },
    async ask(channel, ...args) {
      const run = handlers.get(channel)
      if (!run) throw new Error(`Nobody handles ${channel}.`)
      return run(askingWindow(), ...(args as never[]))
    },
    tell: (channel, ...args) => listeners.get(channel)?.(askingWindow(), ...(args as never[])),
    emit(event: string, value?: unknown) {
      if (event === 'ready') isReady = true
      events.emit(event, value)
    },
  }
  return shell
}

function fakeWindow(id: number, onClosed: () => void): FakeWindow {
  const events = new EventEmitter()
  const state = { alive: true, visible: true, minimized: false, focused: false }
  return {
    id,
    url: 'https://plovin.invalid/index.html#/',
    pushed: [],
    held: false,
    broughtForward: 0,
    state,
    isAlive: () => state.alive,
    isVisible: () => state.visible,
    isMinimized: () => state.minimized,
    isFocused: () => state.focused,
    async bringForward() {
      this.broughtForward++
      state.visible = true
      state.minimized = false
      state.focused = true
    },
    close() {
      if (!isAllowed(events, 'close')) return
      state.alive = false
      onClosed()
      events.emit('closed')
    },
    holdsClose(hold) {
      this.held = hold
    },
    push(channel, value) {
      if (state.alive) this.pushed.push([channel, value])
    },
    evaluate: async () => undefined,
    capture: async () => new Uint8Array(),
    on(event: string, run: (...args: never[]) => void) {
      events.on(event, run as () => void)
      return () => void events.off(event, run as () => void)
    },
    emitPage: event => void events.emit('page', event),
  }
}

const focused = (windows: FakeWindow[]) => windows.find(window => window.isFocused()) ?? null

/** Asks the listeners in their order; the first that prevents it ends the round. */
function isAllowed(events: EventEmitter, event: string): boolean {
  let isPrevented = false
  const cancel: Cancel = {
    preventDefault() {
      isPrevented = true
    },
  }
  return events.listeners(event).every(run => {
    run(cancel)
    return !isPrevented
  })
}
