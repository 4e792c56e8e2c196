/*
 * Tests both release formats in two ways. The parsers get plain objects or text with a hand-made
 * context, built by helpers whose defaults describe a valid release 1.4.0 for linux/x64, so that a
 * test states just what differs. The later tests run a whole source against an HTTP server on this
 * computer. That server notes what it was asked, and the transport notes the waits between
 * attempts without sitting them out.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { allowedUrl, loadUpdateConfig } from '../config'
import { sleep, type UpdateTransport } from '../http'
import { createReleaseSource } from '.'
import type { ReleaseContext } from './context'
import { parseManifest } from './manifest'
import { decodeVersionJson, parseVersionJson } from './version-json'

/**
 * Makes 64 digits, the length that a sha256 must have.
 */
const SHA = 'ab'.repeat(32)
const entry = (more = {}) => ({
  platform: 'linux',
  arch: 'x64',
  kind: 'zip',
  url: 'app-1.4.0.zip',
  sha256: SHA,
  ...more,
})
/**
 * The overrides replace whole fields: a test that passes `artifacts` gets none of the default
 * list.
 */
const manifest = (more = {}) => ({
  schemaVersion: 1,
  product: 'plovin-arbenza-client',
  channel: 'primary',
  version: 'v1.4.0',
  artifacts: [entry()],
  ...more,
})
const context = (more: Partial<ReleaseContext> = {}): ReleaseContext => ({
  url: 'https://releases.example/a/latest.json',
  product: 'plovin-arbenza-client',
  channel: 'primary',
  platform: 'linux',
  arch: 'x64',
  kinds: ['zip'],
  // Applies the real rule for addresses, so the refusals below depend on `allowedUrl` too.
  allowUrl: address => allowedUrl({ localOnly: false }, address),
  ...more,
})

test('a manifest gives the installer that suits this computer best', () => {
  // The best entry is third, so neither taking the first nor the last would pass. The dmg ranks 2,
  // the universal zip 1, the arm64 zip 0, and the entry for linux is filtered out.
  const artifacts = [
    entry({ platform: 'darwin', arch: 'arm64', kind: 'dmg', url: 'a.dmg' }),
    entry({ platform: 'darwin', arch: 'universal', url: 'b.zip' }),
    entry({ platform: 'darwin', arch: 'arm64', url: 'App%20Setup.zip', sha256: SHA.toUpperCase() }),
    entry(),
  ]
  const mac = context({ platform: 'darwin', arch: 'arm64', kinds: ['zip', 'dmg'] })
  const notes = { title: ' News ', summary: '', url: 'http://elsewhere.example/' }
  expect(parseManifest(manifest({ artifacts, notes, releasedAt: '2026-05-01' }), mac)).toMatchObject({
    version: '1.4.0',
    releasedAt: '2026-05-01T00:00:00.000Z',
    notes: { title: 'News', summary: null, url: null },
    artifact: {
      fileName: 'App Setup.zip',
      url: 'https://releases.example/a/App%20Setup.zip',
      sha256: SHA,
      size: null,
    },
  })
})

// The rows change one field of a valid manifest. In the row with two installers both rank 0, so
// the first is chosen, and its missing checksum refuses the manifest although the second is
// complete.
test.each([
  [{ schemaVersion: 2 }, 'uses schema 2, newer than this app understands.'],
  [{ schemaVersion: '1' }, 'has no schemaVersion 1.'],
  [{ product: 'other' }, 'is for "other", not plovin-arbenza-client.'],
  [{ version: '1.4' }, 'version "1.4" isn\'t semver.'],
  [{ artifacts: [entry({ sha256: null }), entry()] }, 'installer has no sha256.'],
  [
    { artifacts: [entry({ fileName: '../x.zip' })] },
    'installer file name "../x.zip" isn\'t a plain .zip file name.',
  ],
  [
    { artifacts: [entry({ url: 'http://a.example/x.zip' })] },
    "installer url http://a.example/x.zip isn't allowed (https only).",
  ],
  [
    { artifacts: [entry({ url: 'https://me:pw@a.example/x.zip' })] },
    "installer url https://me:pw@a.example/x.zip isn't allowed (https only).",
  ],
  [{ artifacts: [entry({ signature: 'no!' })] }, "installer signature isn't base64."],
])('a manifest with %o is refused', (more, reason) =>
  expect(() => parseManifest(manifest(more), context())).toThrow(`Release manifest ${reason}`),
)

test('version.json names an installer for each system, also with misplaced colons', () => {
  // In "Mac:" the colon is inside the quotes and missing after them, which `JSON.parse` would
  // reject.
  const body = decodeVersionJson(
    '{"Mac:" {"current_version": "App-1.4.0-arm64.zip", "beta_channel": "App-1.5.0-beta.2-arm64.zip"}, "linux": {"current_version": "App-1.5.0-x64.zip", "beta_channel": "App-1.5.0-beta.2-x64.zip"}}',
  )
  // The beta channel gives the newer of both entries. For linux that is the final 1.5.0, which
  // ranks above 1.5.0-beta.2; on the Mac 1.5.0-beta.2 beats 1.4.0.
  expect(parseVersionJson(body, context({ channel: 'beta' })).version).toBe('1.5.0')
  const mac = context({ platform: 'darwin', arch: 'arm64', channel: 'beta' })
  expect(parseVersionJson(body, mac).version).toBe('1.5.0-beta.2')
  expect(() => parseVersionJson(body, context({ platform: 'win32' }))).toThrow('no installer for win32')
  // A file without systems is read too, but its `current_version` doesn't stand in for a missing
  // `beta_channel`.
  expect(() =>
    parseVersionJson({ current_version: 'App-1.4.0-x64.zip' }, context({ channel: 'beta' })),
  ).toThrow('version.json has no beta_channel.')
  expect(() =>
    parseVersionJson({ current_version: 'App-1.4.0-x64.exe' }, context({ arch: 'arm64' })),
  ).toThrow('Release 1.4.0 is App-1.4.0-x64.exe, not an installer for linux/arm64.')
})

/** A release server on this computer, and what it was asked. */
async function serve(
  answers: Record<string, () => { status?: number; headers?: object; body?: string } | null>,
) {
  const asked: string[] = []
  const server = createServer((request, response) => {
    // Noted before the answer is chosen, so requests that are left hanging count as well.
    asked.push(`${request.method} ${request.url}`)
    // A path without an entry gives undefined, hence a 404. Null leaves the request open until the
    // client gives up.
    const answer = answers[request.url!]?.()
    if (answer === null) return // stays silent
    const { status = 200, headers = {}, body = '' } = answer ?? { status: 404 }
    response.writeHead(status, { ...headers }).end(request.method === 'HEAD' ? undefined : body)
  })
  // Port 0 lets the system pick a free one, so the address can be read only once the server
  // listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  // `close` waits for open connections, and an unanswered request would hold one open; the second
  // call ends them.
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return { asked, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

function sourceAt(address: string, env = {}) {
  const waits: number[] = []
  const http: UpdateTransport = {
    fetch,
    // Keeps the requested time for the test and then sleeps 0 ms, still passing on the signal.
    sleep: async (ms, signal) => {
      waits.push(ms)
      await sleep(0, signal)
    },
    log: { info: vi.fn(), warn: vi.fn(), error: vi.fn() },
  }
  const config = loadUpdateConfig(
    { PLOVIN_UPDATES: 'on', PLOVIN_RELEASES_URL: address, ...env },
    {
      version: '1.3.0',
      platform: 'linux',
      arch: 'x64',
      userDataDir: '/u',
      packaged: false,
      testMode: true,
      exePath: '/a/b',
    },
  )
  return { waits, source: createReleaseSource(config, http) }
}

/**
 * The tests ask for the channel `primary`, and its file is requested under `preview`.
 */
const FILE = '/plovin-arbenza-client/preview/version.json'
const INSTALLER = '/plovin-arbenza-client/preview/App-1.4.0-x64.zip'
const body = JSON.stringify({ current_version: 'App-1.4.0-x64.zip' })

test('a newer installer must be on the server, and tells its size', async () => {
  let there = false
  const { address, asked } = await serve({
    [FILE]: () => ({ body }),
    [INSTALLER]: () => (there ? { headers: { 'content-length': 1234 } } : { status: 404 }),
  })
  const { source } = sourceAt(address)
  // The release file is fine here; the failure comes from the installer's own 404 and is marked as
  // retryable.
  await expect(source.latest('primary')).rejects.toMatchObject({
    code: 'no_artifact',
    retryable: true,
    status: 404,
  })
  there = true
  expect((await source.latest('primary')).artifact.size).toBe(1234)
  // One call makes one GET and one HEAD. The missing installer isn't asked for again within the
  // same call.
  expect(asked).toEqual([`GET ${FILE}`, `HEAD ${INSTALLER}`, `GET ${FILE}`, `HEAD ${INSTALLER}`])
})

test('a server in trouble is asked three times, one that says no only once', async () => {
  // The three attempts meet a 503 that names a wait, then silence, then a 500. The silent one
  // really lasts until the timeout of 2000 ms set below.
  const answers = [{ status: 503, headers: { 'retry-after': '120' } }, null, { status: 500 }]
  let at = 0
  const { address, asked } = await serve({ [FILE]: () => answers[at++]! })
  const { source, waits } = sourceAt(address, { PLOVIN_UPDATE_TIMEOUT_MS: '2000' })
  await expect(source.latest('primary')).rejects.toMatchObject({
    code: 'http',
    message: `${address}${FILE} answered 500 Internal Server Error (failed 3 times)`,
  })
  // The 120 seconds that the server asked for are cut to 60. The silent attempt named no wait, so
  // 4000 is the transport's own choice. No wait follows the third attempt.
  expect(waits).toEqual([60_000, 4000])
  expect(asked).toHaveLength(3)

  // Without answers the server gives a 404 to whatever is asked.
  const other = await serve({})
  await expect(sourceAt(other.address).source.latest('primary')).rejects.toMatchObject({
    code: 'http',
    status: 404,
  })
  expect(other.asked).toHaveLength(1)
})

test('what is too large, isn’t JSON, or comes from elsewhere isn’t read', async () => {
  const { address } = await serve({
    // One byte above the limit of 1048576. Chunked sending announces no length, so the excess
    // shows only while the body is read.
    [FILE]: () => ({ body: ' '.repeat(1_048_577), headers: { 'transfer-encoding': 'chunked' } }),
  })
  await expect(sourceAt(address).source.latest('primary')).rejects.toThrow(
    'The answer is more than 1048576 bytes.',
  )
  const page = await serve({ [FILE]: () => ({ body: '<html>' }) })
  await expect(sourceAt(page.address).source.latest('primary')).rejects.toThrow("didn't answer with JSON.")
  // The signal is aborted before the call. The page would otherwise fail for not being JSON, so
  // the code `cancelled` shows that the signal decided.
  const stopped = AbortSignal.abort()
  await expect(sourceAt(page.address).source.latest('primary', stopped)).rejects.toMatchObject({
    code: 'cancelled',
  })
})
