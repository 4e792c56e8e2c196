// Passwords are kept as salted hashes that take a tenth of a second
// to compute, so that a stolen database doesn't give them away.

import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

export const PASSWORD_LENGTH = { min: 8, max: 1000 }

/** How much work one hash is: scrypt's N, a power of two. Tests, which sign in all the time, take less. */
export const PASSWORD_COST = 2 ** 15
const HASH_BYTES = 32

const scryptHash = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Node.js has only four threads for such work, and needs them to read files and look up names, too. */
const MOST_AT_ONCE = 2
let runningHashes = 0
/** Each begins the hash of one password that waits for its place. */
const waitingHashes: (() => void)[] = []

/** The hash of a password. It waits for its turn while others are being computed. */
async function computeHash(password: string, salt: Buffer, cost: number): Promise<Buffer> {
  if (runningHashes < MOST_AT_ONCE) runningHashes++
  else await new Promise<void>(resolve => waitingHashes.push(resolve))
  try {
    // The same letters can be typed as different characters on different keyboards.
    return await scryptHash(password.normalize('NFKC'), salt, HASH_BYTES, {
      N: cost,
      r: 8,
      p: 3,
      maxmem: 64 * 1024 * 1024,
    })
  } finally {
    // The next password that waits takes over the place.
    const next = waitingHashes.shift()
    if (next) next()
    else runningHashes--
  }
}

/** A password in the form in which it is stored. That names its own cost, so that a later version can raise it. */
export async function hashPassword(password: string, cost = PASSWORD_COST): Promise<string> {
  const salt = randomBytes(16)
  const hash = await computeHash(password, salt, cost)
  return ['scrypt', cost, salt.toString('base64'), hash.toString('base64')].join('$')
}

/**
 * Whether the password is the stored one. Without a stored one it takes just as long, so that the time doesn't tell
 * which addresses have an account.
 */
export async function passwordMatches(
  password: string,
  stored: string | null,
  usualCost: number,
): Promise<boolean> {
  const [, cost, salt = '', hash = ''] = (stored ?? `scrypt$${usualCost}`).split('$')
  const givenHash = await computeHash(password, Buffer.from(salt, 'base64'), Number(cost))
  const storedHash = Buffer.from(hash, 'base64')
  return storedHash.length === givenHash.length && timingSafeEqual(storedHash, givenHash)
}
