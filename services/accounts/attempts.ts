// Slows down guessing: after a few misses, each further one doubles the wait for the next try.

const FREE_TRIES = 5
const FIRST_WAIT_MS = 15_000
const LONGEST_WAIT_MS = 15 * 60_000
const MOST_KEPT = 10_000

export interface Attempts {
  /** Milliseconds until the next try is allowed. 0 counts as that try, which is a miss until `succeeded` says otherwise. */
  next(key: string): number
  succeeded(key: string): void
}

export function attempts(now: () => Date): Attempts {
  const misses = new Map<string, { count: number; until: number }>()
  return {
    next(key) {
      const time = now().getTime()
      const known = misses.get(key)
      if (known && known.until > time) return known.until - time
      // Whoever has kept away for longer than the longest wait begins anew.
      const count = known && known.until + LONGEST_WAIT_MS > time ? known.count + 1 : 1
      const wait =
        count < FREE_TRIES ? 0 : Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (count - FREE_TRIES))
      misses.delete(key)
      misses.set(key, { count, until: time + wait })
      const oldest = misses.keys().next()
      if (misses.size > MOST_KEPT && !oldest.done) misses.delete(oldest.value)
      return 0
    },
    succeeded(key) {
      misses.delete(key)
    },
  }
}
