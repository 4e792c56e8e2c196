// Slows down guessing: after a few misses, each further one doubles the wait for the next attempt.

import type { House } from '../house'
import { forgetKept, takeKept, updateKept } from '../storage/passing'

/** So many attempts may miss before anybody has to wait. */
const FREE_ATTEMPTS = 5
const FIRST_WAIT_MS = 15_000
const LONGEST_WAIT_MS = 15 * 60_000

interface Misses {
  count: number
  /** In milliseconds since 1970: until then, no further attempt is let through. 0 while attempts are free. */
  until: number
}

/** Where the misses for `target` are kept, such as an e-mail address or "code usr_…". */
const placeOfMisses = (target: string) => `misses ${target}`

/**
 * Whether an attempt may be made now. It counts as a miss at once, until `clearMisses` says that it succeeded. Misses
 * are counted for each `origin`, such as a network, by itself.
 */
export async function startAttempt(
  house: House,
  target: string,
  origin = '',
  freeAttempts = FREE_ATTEMPTS,
): Promise<boolean> {
  const now = house.now().getTime()
  let isAllowed = true
  await updateKept<Misses>(house, placeOfMisses(target), origin, misses => {
    // A wait longer than any that is given: this server's clock was ahead when it was written.
    const isImpossible = misses !== undefined && misses.until > now + 2 * LONGEST_WAIT_MS
    isAllowed = !misses || misses.until <= now || isImpossible
    if (!isAllowed) return null

    const count = (misses?.count ?? 0) + 1
    const waitMs =
      count < freeAttempts ? 0 : Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (count - freeAttempts))
    // A free attempt names no time: the clock of another server may be a little behind.
    const until = waitMs === 0 ? 0 : now + waitMs
    // Whoever makes no attempt for as long as the longest wait begins at zero again.
    return { value: { count, until }, lastsMs: waitMs + LONGEST_WAIT_MS }
  })
  return isAllowed
}

/** An attempt has succeeded: forgets the misses for this target from this origin. */
export const clearMisses = (house: House, target: string, origin = ''): Promise<unknown> =>
  takeKept(house, placeOfMisses(target), origin)

/** Forgets the misses for this target, wherever they came from. */
export const clearAllMisses = (house: House, target: string): Promise<unknown> =>
  forgetKept(house, placeOfMisses(target))
