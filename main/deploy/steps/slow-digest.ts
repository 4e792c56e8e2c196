// A digest of what nobody may know, for places that others read: the team's log, a label on the host. It takes a moment to make, so
// that not even a weak password is found out by trying one after the other.

import { createHash, scryptSync } from 'node:crypto'

const KEPT = 100

/** By a quick digest, which never leaves this process: the same values are asked for again and again. */
const known = new Map<string, string>()

/** 32 characters. */
export function slowDigest(value: unknown): string {
  const text = JSON.stringify(value)
  const quick = createHash('sha256').update(text).digest('hex')
  const made = known.get(quick) ?? scryptSync(text, 'plovin', 16, { N: 2 ** 14 }).toString('hex')
  if (known.size >= KEPT) known.clear()
  known.set(quick, made)
  return made
}
