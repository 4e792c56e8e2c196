/*
 * Runs the updater against a small release server on this computer and a temporary folder, with
 * real downloads, digests and signatures. Each test gets a server whose answers it can change
 * between requests, and starts one or more updaters on the same folder, so that a second one
 * stands for a restart. What the tests compare is the snapshot, the files that are left, and the
 * list of requests, which shows whether something was fetched too often or needlessly.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { loadUpdateConfig } from './config'
import { signedPayload } from './download/verify'
import { UpdateFailure } from './failures'
import { sleep } from './http'
import { UpdateService, type UpdateServices } from './service'
import { createReleaseSource } from './sources'
import { fileStore } from './state-file'

const PRODUCT = 'plovin-arbenza-client'
/**
 * The key pair is new in each run. The updater gets the public half through its settings, and the
 * private half signs the manifests.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const KEY = publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
/**
 * The 12 bytes of text are repeated 25,000 times. It isn't a real archive: these tests never
 * unpack it.
 */
const INSTALLER = Buffer.alloc(300_000, 'new version ')

const sha256 = (data: Buffer) => createHash('sha256').update(data).digest('hex')
/**
 * The signature covers the product, version, system, processor and digest. One made for 1.3.9
 * therefore doesn't fit 1.4.0, even with the same bytes.
 */
const signatureOf = (version: string, data = INSTALLER) =>
  sign(null, signedPayload(PRODUCT, version, 'linux', 'x64', sha256(data)), privateKey).toString('base64')

/** A release server, the folder of an installation, and the updater between them. */
async function testUpdates() {
  const dir = mkdtempSync(join(tmpdir(), 'updates-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }))
  // The handler reads these fields at each request, so a test can change them while the server
  // runs.
  const server = {
    version: '1.4.0',
    more: {} as object,
    asked: [] as string[],
    send: (response: ServerResponse) => void response.end(INSTALLER),
  }
  const web = createServer((request, response) => {
    server.asked.push(request.url!.split('/').at(-1)!)
    if (!request.url!.endsWith('latest.json')) return server.send(response)
    const { version, more } = server
    // `more` is spread last, so a test can replace any field of a correct artifact, such as its
    // signature or size.
    const artifact = {
      platform: 'linux',
      arch: 'x64',
      kind: 'zip',
      url: `${version}.zip`,
      size: INSTALLER.length,
      sha256: sha256(INSTALLER),
      signature: signatureOf(version),
      ...more,
    }
    const body = { schemaVersion: 1, product: PRODUCT, channel: 'primary', version, artifacts: [artifact] }
    response.end(JSON.stringify(body))
  })
  await new Promise<void>(resolve => web.listen(0, '127.0.0.1', resolve))
  // Some tests leave a response open on purpose. Closing the server alone would wait for such
  // connections.
  onTestFinished(() => {
    web.close()
    web.closeAllConnections()
  })

  const logged: string[] = []
  const note = (message: string) => void logged.push(message)
  const log = { info: note, warn: note, error: note }
  // The waits between attempts take no time here, but can still be aborted.
  const http = { fetch, sleep: (_: number, signal?: AbortSignal) => sleep(0, signal), log }
  const start = (version = '1.3.0', more: Partial<UpdateServices> = {}) => {
    const env = {
      PLOVIN_RELEASES_URL: `http://127.0.0.1:${(web.address() as AddressInfo).port}`,
      PLOVIN_UPDATE_SOURCE: 'manifest-v1',
      PLOVIN_UPDATE_PUBLIC_KEY: KEY,
    }
    const facts = { platform: 'linux', arch: 'x64', packaged: true, testMode: true, exePath: '/opt/p/plovin' }
    // A download that receives nothing for 300 ms counts as stalled, which keeps the test of it
    // short.
    const config = { ...loadUpdateConfig(env, { version, userDataDir: dir, ...facts }), downloadStallMs: 300 }
    const store = fileStore(config.stateFile, log)
    const updates = new UpdateService({
      config,
      source: createReleaseSource(config, http),
      store,
      http,
      ...more,
    })
    onTestFinished(() => updates.stop())
    return updates
  }
  const folder = join(dir, 'updates')
  return { start, server, logged, folder, left: () => readdirSync(folder).sort() }
}

test('a new version is found, fetched, verified, and still there after a restart', async () => {
  const { start, server, folder, left } = await testUpdates()
  const first = start()
  const offered = vi.fn()
  first.on('available', offered)
  await first.start()
  await first.check()
  expect(offered).toHaveBeenCalledOnce()
  expect(first.snapshot()).toMatchObject({ check: { status: 'available' }, available: { version: '1.4.0' } })
  // Two calls at the same time share one download: the list of requests below holds the installer
  // once.
  const [one, two] = await Promise.all([first.download(), first.download()])
  expect([one, two]).toEqual([{ status: 'ready', version: '1.4.0' }, one])
  expect(server.asked).toEqual(['latest.json', 'latest.json', '1.4.0.zip'])
  first.stop()

  // Stands for a download that was cut off. The next start removes it and keeps the verified
  // installer.
  writeFileSync(join(folder, 'rest.part'), '')
  const second = start()
  await second.start()
  expect(second.snapshot().download.status).toBe('ready')
  expect(left()).toEqual(['1.4.0', 'state.json'])
  second.stop()

  // Once 1.4.0 itself runs, its installer has no more use and is removed.
  const updated = start('1.4.0')
  await updated.start()
  expect(updated.snapshot()).toMatchObject({ check: { status: 'up-to-date' }, download: { status: 'idle' } })
  expect(left()).toEqual(['state.json'])
})

// The last column counts how often the installer is fetched. Without a signature it can't pass, so
// it isn't even asked for. The other faults show only when the bytes are compared.
test.each([
  ['isn’t signed', { signature: null }, 'signature_invalid', 0],
  ['is signed for another version', { signature: signatureOf('1.3.9') }, 'signature_invalid', 1],
  ['has another digest', { sha256: 'ab'.repeat(32) }, 'checksum_mismatch', 1],
  ['has another size', { size: 12 }, 'size_mismatch', 1],
])('an installer that %s leaves nothing on the disk', async (_, more, code, fetched) => {
  const { start, server, left } = await testUpdates()
  server.more = more
  const updates = start()
  await updates.check()
  expect(await updates.download()).toMatchObject({ status: 'failed', error: { code } })
  expect(left()).toEqual(['state.json'])
  expect(server.asked.filter(name => name === '1.4.0.zip')).toHaveLength(fetched)
})

test('nothing is fetched for an installation that can’t be replaced, and the log doesn’t say so either', async () => {
  const { start, server, logged } = await testUpdates()
  // The reason is asked for before the download begins, so the server sees no request for the
  // installer.
  const problem = new UpdateFailure('unavailable', 'The folder is read-only.')
  const updates = start('1.3.0', { whyNotInstallable: async () => problem })
  await updates.check()
  expect(await updates.download()).toMatchObject({ status: 'failed', error: { code: 'unavailable' } })
  expect(server.asked).toEqual(['latest.json'])
  expect(logged.join('\n')).toContain('The folder is read-only.')
  expect(logged.join('\n')).not.toContain('downloading')
})

test('a download that stalls is begun again, and one that is canceled is gone', async () => {
  const { start, server, left } = await testUpdates()
  const whole = server.send
  // Sends 100,000 of the 300,000 bytes and never ends the response.
  const half = (response: ServerResponse) => void response.write(INSTALLER.subarray(0, 100_000))
  // Puts the whole answer back before it stalls, so the second attempt succeeds.
  server.send = response => {
    server.send = whole
    half(response)
  }
  const updates = start()
  await updates.check()
  expect((await updates.download()).status).toBe('ready')
  await updates.discardDownload()
  expect([updates.snapshot().download.status, left()]).toEqual(['idle', ['state.json']])

  server.send = half
  const download = updates.download()
  // Canceling has to meet a download that is under way, so this waits until the snapshot counts
  // bytes.
  await vi.waitFor(() =>
    expect(updates.snapshot().download).toMatchObject({ receivedBytes: expect.any(Number) }),
  )
  updates.cancelDownload()
  expect([await download, left()]).toEqual([{ status: 'idle' }, ['state.json']])
})

test.skipIf(!existsSync('/dev/full'))('a full disk is said to be one, and not tried again', async () => {
  const { start, server, folder, left } = await testUpdates()
  const updates = start()
  await updates.check()
  mkdirSync(join(folder, '1.4.0'))
  // Each write to /dev/full fails as on a full disk. The link has the name of the partial file, so
  // the download writes into it.
  symlinkSync('/dev/full', join(folder, '1.4.0', '1.4.0.zip.part'))
  const error = { code: 'storage', message: "Couldn't save the installer: the disk is full." }
  expect(await updates.download()).toMatchObject({ status: 'failed', error })
  expect([server.asked, left()]).toEqual([['latest.json', '1.4.0.zip'], ['state.json']])
})

test('only what was verified is installed, and whoever keeps working can install later', async () => {
  const { start, folder } = await testUpdates()
  const quit = vi.fn()
  // With 'kept' the user goes on working: the application doesn't quit, and the state returns to
  // idle. With 'ready' it quits.
  const apply = vi.fn<NonNullable<UpdateServices['apply']>>().mockResolvedValue('kept')
  const updates = start('1.3.0', { apply, quit })
  await expect(updates.install()).rejects.toMatchObject({ code: 'unavailable' })
  await updates.check()
  await updates.download()
  await updates.install()
  expect([updates.snapshot().apply, quit.mock.calls]).toEqual([{ status: 'idle' }, []])

  apply.mockRejectedValueOnce(new Error('no room'))
  await expect(updates.install()).rejects.toMatchObject({ code: 'install_failed', message: 'no room' })
  // The installer stays ready after a failure, so the next attempt needs no new download.
  expect(updates.snapshot()).toMatchObject({ apply: { status: 'failed' }, download: { status: 'ready' } })
  apply.mockResolvedValue('ready')
  await updates.install()
  expect(quit).toHaveBeenCalledOnce()

  // Whoever can change the installer can change what was written down of it as well.
  const installer = join(folder, '1.4.0', '1.4.0.zip')
  const changed = Buffer.from(INSTALLER)
  changed[0] = 0
  writeFileSync(installer, changed)
  const state = join(folder, 'state.json')
  // Now the noted digest fits the changed file, and a check of the digest alone would pass. The
  // signature still covers the old digest.
  writeFileSync(state, readFileSync(state, 'utf8').replaceAll(sha256(INSTALLER), sha256(changed)))
  const next = start('1.3.0', { apply, quit })
  await next.restore()
  await expect(next.install()).rejects.toMatchObject({ code: 'signature_invalid' })
  // The three calls are those that were kept, failed and ready. The changed installer never got as
  // far as `apply`, and is deleted.
  expect([apply.mock.calls.length, existsSync(installer)]).toEqual([3, false])
})

test('a server that fails is asked ever later, and what is known stays on offer', async () => {
  const { start, server, folder } = await testUpdates()
  let now = Date.parse('2026-05-01T10:00:00Z')
  const updates = start('1.3.0', { now: () => now })
  await updates.check()
  now += 86_400_000
  // This kind isn't among the known ones, so the answer arrives but offers nothing that can be
  // installed.
  server.more = { kind: 'rar' }
  await updates.check('scheduled')
  await updates.check()
  const { check, available } = updates.snapshot()
  expect([check.status, check.error?.code, available?.version]).toEqual(['failed', 'no_artifact', '1.4.0'])
  // Both failures happened at 10:00 on the second day. The second one doubles the wait, 2 ** (2 -
  // 1) = 2, so two hours fit a first wait of one hour.
  expect(check.nextCheckAt).toBe('2026-05-02T12:00:00.000Z')
  const asked = server.asked.length
  // The clock still stands at 10:00, before the next check is due, so waking up asks nothing.
  await updates.check('resume')
  expect(server.asked).toHaveLength(asked)

  // A state file that can't be used is set aside under another name, and the start goes on without
  // it.
  writeFileSync(join(folder, 'state.json'), '{"schema": 2}')
  await start().restore()
  expect(existsSync(join(folder, 'state.json.corrupt'))).toBe(true)
})
