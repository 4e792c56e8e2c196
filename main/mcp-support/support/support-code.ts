// The code that a user reads out to let somebody look on. Only its hash leaves the computer.

import { createHash, randomInt } from 'node:crypto'

/** Without the characters that people mix up when they hear or read them. */
export const CODE_ALPHABET = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ'
export const CODE_LENGTH = 8

const CODE = new RegExp(`^[${CODE_ALPHABET}]{${CODE_LENGTH}}$`)

/** The server puts the same before a code. */
const HASH_TAG = 'plovin-support.v1:'

/** "PLV-XXXX-XXXX" */
export function generateCode(): string {
  const draw = () => CODE_ALPHABET.charAt(randomInt(CODE_ALPHABET.length))
  const body = Array.from({ length: CODE_LENGTH }, draw).join('')
  return `PLV-${body.slice(0, 4)}-${body.slice(4)}`
}

/** The eight characters of a code, however it was typed. Null: it is none. */
export function normalizeCode(typed: unknown): string | null {
  const letters = String(typed ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
  const body = letters.length === CODE_LENGTH + 3 && letters.startsWith('PLV') ? letters.slice(3) : letters
  return CODE.test(body) ? body : null
}

export function hashCode(typed: unknown): string | null {
  const body = normalizeCode(typed)
  return (
    body &&
    createHash('sha256')
      .update(HASH_TAG + body)
      .digest('hex')
  )
}
