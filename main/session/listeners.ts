// Subscriptions to an event. Listeners are called in the order in which they subscribed, and one that fails keeps no other
// from being called.

import type { Off } from '../shell/types'

/** `event` names it in the log when a listener fails. */
export function listeners<Args extends unknown[]>(event: string) {
  const subscribed = new Set<(...args: Args) => void>()
  return {
    add(listener: (...args: Args) => void): Off {
      subscribed.add(listener)
      return () => void subscribed.delete(listener)
    },
    tell(...args: Args): void {
      for (const listener of subscribed) {
        try {
          listener(...args)
        } catch (error) {
          console.error(`[plovin] ${event}:`, error)
        }
      }
    },
  }
}
