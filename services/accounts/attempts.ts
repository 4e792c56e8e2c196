// Slows down guessing: after a few misses, each further one doubles the wait for the next try.

import type { House } from '../house'
import { forgetKept, takeKept, updateKept } from '../storage/passing'

const FREE_TRIES = 5
const FIRST_WAIT_MS = 15_000
const LONGEST_WAIT_MS = 15 * 60_000
const place = (what: string) => `misses ${what}`

interface Misses {
  count: number
  until: number
}

/** Whether there may be a try now. It counts as a miss until `succeeded` says otherwise. */
export async function mayTry(
  house: House,
  what: string,
  from = '',
  freeTries = FREE_TRIES,
): Promise<boolean> {
  const now = house.now().getTime()
  let may = true
  await updateKept<Misses>(house, place(what), from, known => {
    // Longer than anybody waits: this server's clock was ahead when it was written.
    may = !known || known.until <= now || known.until > now + 2 * LONGEST_WAIT_MS
    if (!may) return null
    const count = (known?.count ?? 0) + 1
    const wait = count < freeTries ? 0 : Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (count - freeTries))
    // Without a try for as long as the longest wait, counting begins anew. A free try names no time: the clock of another
    // server may be a little behind.
    return { value: { count, until: wait && now + wait }, lastsMs: wait + LONGEST_WAIT_MS }
  })
  return may
}

export const succeeded = (house: House, what: string, from = ''): Promise<unknown> =>
  takeKept(house, place(what), from)

/** Wherever the misses came from. */
export const forgive = (house: House, what: string): Promise<unknown> => forgetKept(house, place(what))
