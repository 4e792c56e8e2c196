// Seals small texts under one random key, which the operating system's key store keeps.

import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import type { KeyStore } from './types'

// A sealed text is one byte with this version, the nonce, the tag, and then the encrypted text.
const VERSION = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16
const KEY_BYTES = 32

/** For so long a failure stands: a refused request to unlock the store isn't repeated for every file that is read. */
const FAILURE_LASTS_MS = 30_000

/** The library's error code for a store whose owner didn't unlock it. */
const LOCKED_CODE = 'NoStorageAccess'

/** The one entry in the system's store. */
export interface StoredKey {
  /** Null: the store has none. Rejects when the store can't tell. */
  read(): Promise<Uint8Array | null>
  write(key: Uint8Array): Promise<void>
}

export function createKeyStore(stored: StoredKey): KeyStore {
  let reading: Promise<Buffer> | null = null
  let isLocked = false

  function key(): Promise<Buffer> {
    reading ??= readOrMakeKey(stored).catch(error => {
      isLocked = error.code === LOCKED_CODE
      setTimeout(() => {
        reading = null
      }, FAILURE_LASTS_MS).unref()
      throw error
    })
    return reading
  }

  return {
    available: () =>
      key().then(
        () => true,
        () => false,
      ),
    isLocked: () => isLocked,
    async seal(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', await key(), nonce)
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), encrypted])
    },
    async open(sealed) {
      const bytes = Buffer.from(sealed)
      const tagStart = 1 + NONCE_BYTES
      const textStart = tagStart + TAG_BYTES
      if (bytes[0] !== VERSION || bytes.length < textStart) throw new Error('This is no sealed text.')

      const nonce = bytes.subarray(1, tagStart)
      const decipher = createDecipheriv('aes-256-gcm', await key(), nonce, { authTagLength: TAG_BYTES })
      decipher.setAuthTag(bytes.subarray(tagStart, textStart))
      const text = Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()])
      return text.toString('utf8')
    },
  }
}

/** A new key costs everything that the old one sealed, so it is made only when the store says that it has none. */
async function readOrMakeKey(stored: StoredKey): Promise<Buffer> {
  let key = await stored.read()
  if (!key) {
    await stored.write(randomBytes(KEY_BYTES))
    // What counts is what the store kept, which may be another start's key.
    key = await stored.read()
  }
  if (key?.length !== KEY_BYTES) throw new Error('The key store did not keep the key.')
  return Buffer.from(key)
}

export function systemKey(service: string): StoredKey {
  async function entry() {
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // Left to itself, the library falls back to a store that forgets everything when the computer restarts.
    return new AsyncEntry(service, 'sealing key', { linux: { store: 'secret-service' } })
  }
  return {
    async read() {
      const secret = await (await entry()).getSecret()
      return secret && Uint8Array.from(secret)
    },
    write: async key => (await entry()).setSecret(key),
  }
}

/** For tests: always there, and the same at every start, so that a sealed session outlives a restart. */
export function testKey(): StoredKey {
  const key = createHash('sha256').update('plovin-arbenza-test').digest()
  return { read: async () => key, write: async () => {} }
}
