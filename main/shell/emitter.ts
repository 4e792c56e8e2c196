// Subscriptions, as every part of the shell offers them: listeners run in the order in which they subscribed.

import type { Cancel, Off } from './types'

interface Emitter<Events extends { [E in keyof Events]: unknown[] }> {
  on<E extends keyof Events>(event: E, run: (...args: Events[E]) => void): Off
  emit<E extends keyof Events>(event: E, ...args: Events[E]): void
  /** Asks the listeners in turn. The first that objects ends the round: later ones aren't told. */
  allows<E extends keyof Events>(event: Events[E] extends [Cancel] ? E : never): boolean
}

export function createEmitter<Events extends { [E in keyof Events]: unknown[] }>(): Emitter<Events> {
  type Run = (...args: never) => void
  const listeners = new Map<keyof Events, Set<Run>>()

  /** A listener that fails must not keep the others from being called. */
  function callListener(run: Run, args: unknown[]): void {
    try {
      run(...(args as never))
    } catch (error) {
      console.error('[plovin] A listener failed:', error)
    }
  }

  return {
    on(event, run) {
      // Wrapped, so that a function that subscribes twice is called twice.
      const wrapped: Run = (...args) => run(...args)
      listeners.set(event, (listeners.get(event) ?? new Set()).add(wrapped))
      return () => void listeners.get(event)?.delete(wrapped)
    },
    emit(event, ...args) {
      for (const run of [...(listeners.get(event) ?? [])]) callListener(run, args)
    },
    allows(event) {
      let isAllowed = true
      const cancel: Cancel = {
        preventDefault() {
          isAllowed = false
        },
      }
      for (const run of [...(listeners.get(event) ?? [])]) {
        callListener(run, [cancel])
        if (!isAllowed) return false
      }
      return true
    },
  }
}
