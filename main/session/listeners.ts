// Those who want to hear of something, told one after another in the order in which they came. One that fails keeps
// nobody else from hearing it.

import type { Off } from '../shell/types'

export function listeners<Args extends unknown[]>(event: string) {
  const all = new Set<(...args: Args) => void>()
  return {
    add(listener: (...args: Args) => void): Off {
      all.add(listener)
      return () => void all.delete(listener)
    },
    tell(...args: Args): void {
      for (const listener of all) {
        try {
          listener(...args)
        } catch (error) {
          console.error(`[plovin] ${event}:`, error)
        }
      }
    },
  }
}
