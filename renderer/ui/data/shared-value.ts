/** One value that the whole window shares, and who watches it. */
import { useSyncExternalStore } from 'react'

export interface SharedValue<T> {
  get: () => T
  set: (next: T) => void
  subscribe: (listener: () => void) => () => void
}

/** `start` runs once, when somebody watches for the first time. */
export function sharedValue<T>(initial: T, start?: () => void): SharedValue<T> {
  let value = initial
  let begin = start
  const listeners = new Set<() => void>()
  return {
    get: () => value,
    set(next) {
      if (Object.is(next, value)) return
      value = next
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      begin?.()
      begin = undefined
      return () => listeners.delete(listener)
    },
  }
}

export const useShared = <T>(shared: SharedValue<T>) => useSyncExternalStore(shared.subscribe, shared.get)

/**
 * Gives `take` a value that the main process owns: as it is now, and again at every change. A push always wins over the answer
 * that was on its way.
 */
export function followMainProcess<T>(
  onChange: (listener: (value: T) => void) => unknown,
  ask: () => Promise<T>,
  take: (value: T) => void,
): Promise<void> {
  let pushed = false
  onChange(value => {
    pushed = true
    take(value)
  })
  return ask().then(value => {
    if (!pushed) take(value)
  })
}
