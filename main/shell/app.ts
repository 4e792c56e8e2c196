// The application's life: ready once, one instance, and an end in which everybody has their say in a fixed order.

import { createEmitter } from './emitter'
import type { InstanceLock } from './instance'
import type { App, Cancel } from './types'

/** How long the process may go on after the last listener of `will-quit`. */
const ENDING_MS = 1500

export interface AppContext {
  facts: Pick<App, 'name' | 'version' | 'isPackaged' | 'shellVersion' | 'runtimeVersion' | 'exePath' | 'path'>
  lock: InstanceLock
  registerScheme: App['registerScheme']
  focus: App['focus']
  /** Called once it is certain that a window comes. */
  starting(): void
  /** Asks all windows. False: one of them stays open, and so does the application. */
  mayClose(): boolean
  closeAll(): Promise<void>
}

interface AppDesk extends App {
  emit(event: 'activate' | 'window-all-closed'): void
  /** The user has ended the browser, and means the application. If somebody objects, the application opens its window again. */
  browserEnded(): void
}

export function createApp(context: AppContext): AppDesk {
  const events = createEmitter<{
    'before-quit': [Cancel]
    'second-instance': [string[]]
    'open-url': [string]
    ready: []
    activate: []
    'window-all-closed': []
    'will-quit': []
  }>()
  /** Resolves with whether this is the first instance. Without a lock it is. */
  let locking: Promise<boolean> = Promise.resolve(true)
  let hasStarted = false
  let isReady = false
  let isQuitting = false

  function start(): void {
    if (hasStarted || isQuitting) return
    hasStarted = true
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)
    context.starting()
  }

  /** Ready comes after the code that subscribes to it has run to its end, and never in a second instance. */
  async function becomeReady(): Promise<void> {
    const isFirstInstance = await locking
    await new Promise(resolve => setImmediate(resolve))
    if (!isFirstInstance || isQuitting || isReady) return
    start()
    isReady = true
    events.emit('ready')
  }

  /** Takes over the command line of a later start. False while this instance is on its way out. */
  function takeCommandLine(argv: string[]): boolean {
    if (isQuitting) return false
    // On macOS a link comes through a small helper program, which starts us with nothing else.
    const link = process.platform === 'darwin' && argv.find(argument => /^[a-z][a-z0-9+.-]+:/i.test(argument))
    if (link) events.emit('open-url', link)
    else events.emit('second-instance', argv)
    return true
  }

  function quit(): void {
    if (isQuitting || !events.allows('before-quit') || !context.mayClose()) return
    isQuitting = true
    void context.closeAll().then(() => {
      events.emit('will-quit')
      context.lock.release()
      // Usually nothing is pending any more and the process ends by itself.
      setTimeout(() => process.exit(), ENDING_MS).unref()
    })
  }

  return {
    ...context.facts,
    registerScheme: context.registerScheme,
    focus: context.focus,
    isReady: () => isReady,
    quit,
    exit: code => process.exit(code),
    lockInstance() {
      locking = context.lock.take(takeCommandLine)
      void locking.then(
        isFirstInstance => isFirstInstance && start(),
        () => {}, // whoever asked for the lock is told
      )
      return locking
    },
    on(event: string, run: (...args: never[]) => void) {
      if (event === 'ready' && isReady) queueMicrotask(run)
      else if (event === 'ready') void becomeReady()
      return events.on(event as 'ready', run as () => void)
    },
    emit: event => events.emit(event),
    browserEnded() {
      quit()
      if (!isQuitting) events.emit('activate')
    },
  } as AppDesk
}
