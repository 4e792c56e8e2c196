/*
 * Checks how the environment and the running application become the updater's settings. The table
 * merges each row's changes into one installed Linux application and compares the exact reason why
 * updates are off, where null means on. The second test covers values that fall back quietly and
 * the path that an update replaces.
 */
import { expect, test } from 'vitest'
import { loadUpdateConfig, type UpdateRuntime } from './config'

const RUNTIME: UpdateRuntime = {
  version: '1.3.0',
  platform: 'linux',
  arch: 'x64',
  userDataDir: '/data',
  packaged: true,
  testMode: false,
  exePath: '/opt/plovin/plovin-arbenza',
}
const SERVER = { PLOVIN_RELEASES_URL: 'https://releases.example/' }
const KEY = { PLOVIN_UPDATE_PUBLIC_KEY: 'key' }

test.each<[object, Partial<UpdateRuntime>, string | null]>([
  [{ ...SERVER, ...KEY }, {}, null],
  [{ PLOVIN_UPDATES: 'OFF', PLOVIN_RELEASES_URL: 'x' }, {}, 'turned off by PLOVIN_UPDATES=off'],
  [{}, { packaged: false }, 'development build (PLOVIN_UPDATES=on checks anyway)'],
  [{ ...SERVER, PLOVIN_UPDATES: 'On' }, { packaged: false }, null],
  [{ PLOVIN_UPDATES: 'on' }, { packaged: false }, 'no release server is set (PLOVIN_RELEASES_URL)'],
  [KEY, {}, 'no release server is set (PLOVIN_RELEASES_URL)'],
  [SERVER, {}, 'no update key is set (PLOVIN_UPDATE_PUBLIC_KEY)'],
  [{ PLOVIN_RELEASES_URL: 'releases' }, {}, "PLOVIN_RELEASES_URL isn't a URL (releases)"],
  [
    { PLOVIN_RELEASES_URL: 'http://a.example' },
    {},
    'PLOVIN_RELEASES_URL must use https (got http://a.example)',
  ],
  [{ ...KEY, PLOVIN_RELEASES_URL: 'http://127.0.0.1:8080/' }, {}, null],
  [
    SERVER,
    { testMode: true, platform: 'darwin' },
    'test run: PLOVIN_RELEASES_URL must point to this Mac (got https://releases.example)',
  ],
  [
    { ...SERVER, PLOVIN_UPDATE_ENDPOINT: 'http://a.example/{product}/{channel}/latest.json' },
    {},
    'PLOVIN_UPDATE_ENDPOINT must use https (got http://a.example/x/x/latest.json)',
  ],
])('with %o and %o updates are off because: %s', (env, runtime, reason) => {
  const config = loadUpdateConfig(env as NodeJS.ProcessEnv, { ...RUNTIME, ...runtime })
  // Compares both fields, so they can't contradict each other: updates are on exactly when there
  // is no reason.
  expect([config.enabled, config.disabledReason]).toEqual([reason === null, reason])
})

test('bad numbers and names fall back, and what an update replaces depends on the system', () => {
  // 1.5 isn't a whole number, so the interval falls back to a day, and the retry to the smaller of
  // an hour and that day. The source must match exactly, whereas the channel is trimmed and
  // lowercased first.
  const env = {
    PLOVIN_UPDATE_INTERVAL_MS: '1.5',
    PLOVIN_UPDATE_SOURCE: 'Manifest-V1',
    PLOVIN_UPDATE_CHANNEL: ' BETA ',
    APPIMAGE: '/home/ines/editor.AppImage',
  }
  expect(loadUpdateConfig(env, RUNTIME)).toMatchObject({
    checkIntervalMs: 86_400_000,
    failureRetryMs: 3_600_000,
    source: 'version-json',
    channelOverride: 'beta',
    artifactKinds: ['zip'],
    install: { appPath: '/opt/plovin', appBundleName: 'plovin-arbenza' },
  })
  const pathOn = (platform: string, exePath: string) =>
    loadUpdateConfig({}, { ...RUNTIME, platform, exePath }).install.appPath
  expect(pathOn('darwin', '/Applications/P.app/Contents/MacOS/P')).toBe('/Applications/P.app')
  // A program outside a bundle on a Mac, or without .exe on Windows, has no path that could be
  // replaced.
  expect([pathOn('darwin', '/usr/bin/node'), pathOn('win32', 'C:\\P\\node')]).toEqual([null, null])
  // A checkout has nothing to replace, even where its path would fit.
  expect(loadUpdateConfig({}, { ...RUNTIME, packaged: false }).install.appPath).toBeNull()
})
