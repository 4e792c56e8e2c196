// Things that are handed out under a random name, for a short time, and taken back at most once.

import { newSecret } from '../house'

export interface OneUse<T> {
  hand(value: T): string
  take(name: string): T | undefined
}

/** Anybody may ask for one, so the oldest go when there are too many. */
const MOST_KEPT = 10_000

export function oneUse<T>(now: () => Date, lastsMs: number): OneUse<T> {
  const out = new Map<string, { value: T; until: number }>()
  return {
    hand(value) {
      const time = now().getTime()
      for (const [name, { until }] of out) {
        if (until > time && out.size < MOST_KEPT) break
        out.delete(name)
      }
      const name = newSecret()
      out.set(name, { value, until: time + lastsMs })
      return name
    },
    take(name) {
      const found = out.get(name)
      out.delete(name)
      return found && found.until > now().getTime() ? found.value : undefined
    },
  }
}
