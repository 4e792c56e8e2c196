// Passwords are kept as salted hashes that take a tenth of a second to compute, so that a stolen database doesn't
// give them away.

import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'

export const PASSWORD_LENGTH = { min: 8, max: 1000 }

const COST = { N: 2 ** 15, r: 8, p: 3 }
const HASH_BYTES = 32

const derive = (password: string, salt: Buffer, cost: ScryptOptions) =>
  new Promise<Buffer>((resolve, reject) => {
    const options = { ...cost, maxmem: 64 * 1024 * 1024 }
    // The same letters can be typed as different characters on different keyboards.
    scrypt(password.normalize('NFKC'), salt, HASH_BYTES, options, (error, hash) =>
      error ? reject(error) : resolve(hash),
    )
  })

/** Carries its own cost, so that a later version can raise it. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(password, salt, COST)
  return ['scrypt', COST.N, COST.r, COST.p, salt.toString('base64'), hash.toString('base64')].join('$')
}

/** Takes as long without a stored password as with one: the time doesn't tell which addresses have an account. */
export async function passwordMatches(password: string, stored: string | null): Promise<boolean> {
  const [, N, r, p, salt, hash] = (stored ?? `scrypt$${COST.N}$${COST.r}$${COST.p}$$`).split('$')
  const cost = { N: Number(N), r: Number(r), p: Number(p) }
  const given = await derive(password, Buffer.from(salt ?? '', 'base64'), cost)
  const expected = Buffer.from(hash ?? '', 'base64')
  return expected.length === given.length && timingSafeEqual(expected, given)
}
