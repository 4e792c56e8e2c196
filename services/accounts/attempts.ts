// Slows down guessing: after a few misses, each further one doubles the wait for the next try.

import type { House } from '../house'
import { follow, take } from '../storage/passing'

const FREE_TRIES = 5
const FIRST_WAIT_MS = 15_000
const LONGEST_WAIT_MS = 15 * 60_000
const MISSES = 'misses'

interface Misses {
  count: number
  until: number
}

/** Whether there may be a try now. It counts as a miss until `succeeded` says otherwise. */
export async function mayTry(house: House, key: string): Promise<boolean> {
  const now = house.now().getTime()
  let may = true
  await follow<Misses>(house, MISSES, key, known => {
    may = !known || known.until <= now
    if (!may) return null
    const count = (known?.count ?? 0) + 1
    const wait = count < FREE_TRIES ? 0 : Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (count - FREE_TRIES))
    // Whoever then keeps away for as long as the longest wait begins anew. A free try names no time: the clock of another
    // server may be a little behind.
    return { value: { count, until: wait && now + wait }, lastsMs: wait + LONGEST_WAIT_MS }
  })
  return may
}

export const succeeded = (house: House, key: string): Promise<unknown> => take(house, MISSES, key)
