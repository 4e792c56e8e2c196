// Makes the code that the user reads out to a support person to let them in. Only its hash leaves the computer.

import { createHash, randomInt } from 'node:crypto'
import { CODE_ALPHABET, CODE_LENGTH, hashedForm, normalizeCode } from '../../../common/support'

/** "PLV-XXXX-XXXX" */
export function generateCode(): string {
  const draw = () => CODE_ALPHABET.charAt(randomInt(CODE_ALPHABET.length))
  const body = Array.from({ length: CODE_LENGTH }, draw).join('')
  return `PLV-${body.slice(0, 4)}-${body.slice(4)}`
}

export function hashCode(typed: unknown): string | null {
  const body = normalizeCode(typed)
  return body && createHash('sha256').update(hashedForm(body)).digest('hex')
}
