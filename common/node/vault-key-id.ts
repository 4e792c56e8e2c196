import { hkdfSync } from 'node:crypto'

/** Installations of all versions compare them: this text never changes. */
const PURPOSE = 'plovin-arbenza/vault/key-id/v1'

/** Recognises the key that sealed a secret, and tells nothing about it. */
export const keyIdOf = (key: string): string =>
  Buffer.from(hkdfSync('sha256', key, Buffer.alloc(0), PURPOSE, 12)).toString('base64url')
