/*
 * Checks sealing and opening against an entry held in memory, where a second key store over the
 * same entry stands for a restart.
 */
import { expect, test } from 'vitest'
import { createKeyStore, type StoredKey, systemKey, testKey } from './key-store'

/** A system's store that can be told to refuse. */
function memory(): StoredKey & { key: Uint8Array | null; refuses: boolean; written: number } {
  return {
    key: null,
    refuses: false,
    written: 0,
    async read() {
      if (this.refuses) throw Object.assign(new Error('The keyring is locked.'), { code: 'NoStorageAccess' })
      return this.key
    },
    async write(key) {
      this.written++
      this.key = key
    },
  }
}

test('opens after a restart what was sealed before, and nothing else', async () => {
  const stored = memory()
  const store = createKeyStore(stored)
  // Both calls start before there is a key and must share one pending read, or each could write a
  // key of its own. The texts are equal, yet the results differ, since each seal draws a new
  // nonce.
  const [sealed, again] = await Promise.all([store.seal('{"token":"é€"}'), store.seal('{"token":"é€"}')])
  expect(Buffer.from(sealed).equals(again)).toBe(false)
  expect(Buffer.from(sealed).includes('token')).toBe(false)
  expect(await createKeyStore(stored).open(sealed)).toBe('{"token":"é€"}')
  expect(stored.written).toBe(1)

  const damaged = Uint8Array.from(sealed, (byte, index) => (index === sealed.length - 1 ? byte ^ 1 : byte))
  // 29 bytes stand before the encrypted text, so the cut at 20 fails on its length. The empty one
  // and the plain text fail on the first byte, and the damaged one only at the tag.
  for (const blob of [
    damaged,
    sealed.slice(0, 20),
    new Uint8Array(),
    Buffer.from('plain text, not sealed'),
  ]) {
    await expect(store.open(blob)).rejects.toThrow()
  }
  await expect(createKeyStore(memory()).open(sealed)).rejects.toThrow()
})

test('never replaces the key of a store that refuses', async () => {
  const stored = memory()
  const sealed = await createKeyStore(stored).seal('secret')
  stored.refuses = true
  const store = createKeyStore(stored)
  expect([await store.available(), store.isLocked()]).toEqual([false, true])
  await expect(store.seal('more')).rejects.toThrow('locked')
  // The store above holds on to its failure for 30 seconds, so the key is read through a new one.
  stored.refuses = false
  expect([stored.written, await createKeyStore(stored).open(sealed)]).toEqual([1, 'secret'])
})

test('is unavailable where the system has no store, and always there in tests', async () => {
  const address = process.env.DBUS_SESSION_BUS_ADDRESS
  process.env.DBUS_SESSION_BUS_ADDRESS = 'unix:path=/nowhere'
  const none = createKeyStore(systemKey('plovin-arbenza-test'))
  expect([await none.available(), none.isLocked()]).toEqual([false, false])
  // Assigning undefined would leave the text "undefined" in the environment.
  if (address === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS
  else process.env.DBUS_SESSION_BUS_ADDRESS = address

  const sealed = await createKeyStore(testKey()).seal('session')
  expect(await createKeyStore(testKey()).open(sealed)).toBe('session')
})
