/*
 * Reads the gateway secret over three starts in one folder, the first with a key store that fails
 * and the others with one that works.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createKeyStore } from '../../main/shell/key-store'
import { gatewaySecret } from './keys'

test('a key from before there was a key store is closed away by the first one, and stays the same', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const stored = () => readFileSync(join(folder, 'gateway-key.json'), 'utf8')
  const system = createKeyStore({ read: async () => Buffer.alloc(32, 1), write: async () => {} })
  const none = createKeyStore({ read: () => Promise.reject(new Error('No keyring.')), write: async () => {} })
  // A new `gatewaySecret` each time, because one instance keeps what it has read.
  const nextStart = (store = system) => gatewaySecret(folder, () => store).read()

  const key = await nextStart(none)
  expect(stored()).toContain(key)
  // This start reads the open key and seals it in passing.
  expect(await nextStart()).toBe(key)
  expect(stored()).not.toContain(key)
  expect(await nextStart()).toBe(key)
})
