// The application's life: ready once, one instance, and an end in which everybody has their say in a fixed order.

import { createEmitter } from './emitter'
import type { InstanceLock } from './instance'
import type { App, Cancel } from './types'

/** How long the process may go on after the last listener has heard that it ends. */
const ENDING_MS = 1500

export interface AppContext {
  facts: Pick<App, 'name' | 'version' | 'isPackaged' | 'shellVersion' | 'runtimeVersion' | 'exePath' | 'path'>
  lock: InstanceLock
  registerScheme: App['registerScheme']
  focus: App['focus']
  /** Called once it is certain that a window comes. */
  starting(): void
  /** False: a window stays open. */
  mayClose(): boolean
  closeAll(): Promise<void>
}

interface AppDesk extends App {
  emit(event: 'activate' | 'window-all-closed'): void
  /** The browser is gone by the user's wish: so is the application, unless somebody objects. Then its window is back. */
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
  let locking: Promise<boolean> = Promise.resolve(true)
  let started = false
  let ready = false
  let quitting = false

  function start(): void {
    if (started || quitting) return
    started = true
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)
    context.starting()
  }

  /** Ready comes after the code that subscribes to it has run to its end, and never in a second instance. */
  async function becomeReady(): Promise<void> {
    const first = await locking
    await new Promise(resolve => setImmediate(resolve))
    if (!first || quitting || ready) return
    start()
    ready = true
    events.emit('ready')
  }

  function laterStart(argv: string[]): boolean {
    if (quitting) return false
    // There a link comes through a small helper program, which starts us with nothing else.
    const link = process.platform === 'darwin' && argv.find(argument => /^[a-z][a-z0-9+.-]+:/i.test(argument))
    if (link) events.emit('open-url', link)
    else events.emit('second-instance', argv)
    return true
  }

  function quit(): void {
    if (quitting || !events.allows('before-quit') || !context.mayClose()) return
    quitting = true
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
    isReady: () => ready,
    quit,
    exit: code => process.exit(code),
    lockInstance() {
      locking = context.lock.take(laterStart)
      void locking.then(
        first => first && start(),
        () => {}, // whoever asked for the lock is told
      )
      return locking
    },
    on(event: string, run: (...args: never[]) => void) {
      if (event === 'ready' && ready) queueMicrotask(run)
      else if (event === 'ready') void becomeReady()
      return events.on(event as 'ready', run as () => void)
    },
    emit: event => events.emit(event),
    browserEnded() {
      quit()
      if (!quitting) events.emit('activate')
    },
  } as AppDesk
}
