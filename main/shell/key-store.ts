// Seals small texts under one random key, which the operating system's key store keeps.

import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import type { KeyStore } from './types'

const VERSION = 1
const NONCE = 12
const TAG = 16
const KEY = 32
/** A refused request to unlock the store isn't repeated for every file that is read. */
const REFUSED_MS = 30_000

/** What the library calls a store whose owner didn't unlock it. */
const LOCKED = 'NoStorageAccess'

/** The one entry in the system's store. */
export interface StoredKey {
  /** Null: the store has none. Rejects when the store can't tell. */
  read(): Promise<Uint8Array | null>
  write(key: Uint8Array): Promise<void>
}

export function createKeyStore(stored: StoredKey): KeyStore {
  let reading: Promise<Buffer> | null = null
  let locked = false

  function key(): Promise<Buffer> {
    reading ??= readOrMakeKey(stored).catch(error => {
      locked = error.code === LOCKED
      setTimeout(() => {
        reading = null
      }, REFUSED_MS).unref()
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
    isLocked: () => locked,
    async seal(text) {
      const nonce = randomBytes(NONCE)
      const cipher = createCipheriv('aes-256-gcm', await key(), nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), sealed])
    },
    async open(sealed) {
      const all = Buffer.from(sealed)
      const body = 1 + NONCE + TAG
      if (all[0] !== VERSION || all.length < body) throw new Error('This is no sealed text.')
      const cipher = createDecipheriv('aes-256-gcm', await key(), all.subarray(1, 1 + NONCE), {
        authTagLength: TAG,
      })
      cipher.setAuthTag(all.subarray(1 + NONCE, body))
      return Buffer.concat([cipher.update(all.subarray(body)), cipher.final()]).toString('utf8')
    },
  }
}

/** A new key costs everything that the old one sealed, so it is made only when the store says that it has none. */
async function readOrMakeKey(stored: StoredKey): Promise<Buffer> {
  let key = await stored.read()
  if (!key) {
    await stored.write(randomBytes(KEY))
    // What counts is what the store kept, which may be another start's key.
    key = await stored.read()
  }
  if (key?.length !== KEY) throw new Error('The key store did not keep the key.')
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
