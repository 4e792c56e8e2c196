/*
 * Writes and reads the sealed setup of production in a temporary folder, through a fake shell. The
 * tests share that folder and depend on their order: the second expects the password that the
 * first saved last. The third puts in a file of the older form and follows it up to the resolved
 * setup.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { writeSealedFile } from '../../../core/sealed-file'
import { setShell, shell } from '../../../core/shell'
import { testSetup } from '../../../deploy/steps/for-tests'
import { must } from '../../../session/for-tests'
import { resolveConfig } from './resolve'
import { readSetup, writeSetup } from './store'

const userData = mkdtempSync(join(tmpdir(), 'production '))
beforeAll(() => setShell(fakeShell(userData)))
afterAll(() => rmSync(userData, { recursive: true }))

const hostname = 'shop.example.com'

test('what was saved is there again, and a replaced password stays known, to be hidden', async () => {
  must(await writeSetup('p', { hostname, env: 'DB_PASSWORD=first-one' }, null))
  must(await writeSetup('p', { hostname, env: 'DB_PASSWORD=second-one' }, null))
  const stored = must(await readSetup('p'))
  expect(stored).toMatchObject({ env: { DB_PASSWORD: 'second-one' }, former: ['first-one'] })
  // An empty hostname doesn't fall back on the stored one, as a missing one would. It is refused,
  // and the file stays as it was.
  expect(await writeSetup('p', { hostname: '' }, null)).toMatchObject({
    error: { code: 'validation_failed' },
  })
  expect(must(await readSetup('p'))).toEqual(stored)
})

test('a setup that can’t be opened now is neither taken for none nor replaced', async () => {
  const { keyStore } = shell()
  setShell({ ...shell(), keyStore: { ...keyStore, available: async () => false } })
  // If the write took the unreadable file for none, it would begin a new setup and lose the
  // password.
  const answers = [await readSetup('p'), await writeSetup('p', { hostname }, null)]
  setShell({ ...shell(), keyStore })
  expect(answers.map(({ ok }) => ok)).toEqual([false, false])
  expect(must(await readSetup('p'))?.env).toEqual({ DB_PASSWORD: 'second-one' })
})

test('a setup of an earlier version keeps its port, and its way through Cloudflare', async () => {
  must(await writeSealedFile('stage10/old.production.bin', { hostname, hostPorts: [8080, 8081], env: {} }))
  const setup = must(await readSetup('old'))
  const test = testSetup({ proxied: true, containerPort: 5000 })
  const fallbacks = { proxyHost: 'npm', dockerHost: null, autoHostPorts: [1, 2] as [number, number] }
  // The first old host port became a row with container port 0, which resolves to the test
  // environment's 5000. `proxied` is still missing in the setup, so the test environment's true
  // counts.
  expect(resolveConfig(setup, test, fallbacks, 'docker')).toMatchObject({
    proxied: true,
    containerPort: 5000,
    ports: [{ container: 5000, host: 8080 }],
  })
})
