// Passwords are kept as salted hashes that take a tenth of a second to compute, so that a stolen database doesn't
// give them away.

import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

export const PASSWORD_LENGTH = { min: 8, max: 1000 }

/** How much work one hash is. Tests, which sign in all the time, take less. */
export const PASSWORD_COST = 2 ** 15
const HASH_BYTES = 32

const hashed = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Node.js has four threads for such work, and reads files and looks up names with them, too. */
const AT_ONCE = 2
let running = 0
const waiting: (() => void)[] = []

async function derive(password: string, salt: Buffer, cost: number): Promise<Buffer> {
  if (running < AT_ONCE) running++
  else await new Promise<void>(resolve => waiting.push(resolve))
  try {
    // The same letters can be typed as different characters on different keyboards.
    return await hashed(password.normalize('NFKC'), salt, HASH_BYTES, {
      N: cost,
      r: 8,
      p: 3,
      maxmem: 64 * 1024 * 1024,
    })
  } finally {
    // The next password that waits takes over the place.
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}

/** Carries its own cost, so that a later version can raise it. */
export async function hashPassword(password: string, cost = PASSWORD_COST): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(password, salt, cost)
  return ['scrypt', cost, salt.toString('base64'), hash.toString('base64')].join('$')
}

/** Takes as long without a stored password as with one: the time doesn't tell which addresses have an account. */
export async function passwordMatches(
  password: string,
  stored: string | null,
  usualCost: number,
): Promise<boolean> {
  const [, cost, salt = '', hash = ''] = (stored ?? `scrypt$${usualCost}`).split('$')
  const given = await derive(password, Buffer.from(salt, 'base64'), Number(cost))
  const expected = Buffer.from(hash, 'base64')
  return expected.length === given.length && timingSafeEqual(expected, given)
}
