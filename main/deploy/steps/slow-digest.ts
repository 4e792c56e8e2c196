// A digest of what nobody may know, for places that others read: the team's log, a label on the host. It takes a moment to make,
// so that not even a weak password is found out by trying one after the other.

import { createHash, scryptSync } from 'node:crypto'

const MOST_CACHED = 100

/**
 * The digests by a quick digest of the same value, which never leaves this process: most values are asked for again and again.
 */
const cache = new Map<string, string>()

/** Answers 32 characters. */
export function slowDigest(value: unknown): string {
  const text = JSON.stringify(value)
  const quickDigest = createHash('sha256').update(text).digest('hex')
  const digest = cache.get(quickDigest) ?? scryptSync(text, 'plovin', 16, { N: 2 ** 14 }).toString('hex')
  if (cache.size >= MOST_CACHED) cache.clear()
  cache.set(quickDigest, digest)
  return digest
}
