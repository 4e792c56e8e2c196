// The updater's settings, from the environment and from how this application runs. A bad setting never stops the
// application: it turns updates off, and says why.

import { join } from 'node:path'
import { dirname } from 'node:path/posix'
import { isLoopback } from '../core/config'
import { type Env, osFamily, platformCopy } from '../core/platform'
import type { UpdateChannel } from './records'
import { type ArtifactKind, type ReleaseSource, UPDATE_CHANNELS } from './releases'

export interface UpdateRuntime {
  version: string
  platform: string
  arch: string
  userDataDir: string
  /** False for a checkout of the code, which isn't installed. */
  packaged: boolean
  /** In tests, only servers on this computer may be asked. */
  testMode: boolean
  /** The program that the user starts. */
  exePath: string
}

export interface UpdateConfig {
  enabled: boolean
  /** Why updates are off. Null while they are on. */
  disabledReason: string | null
  /** Only servers on this computer may be asked. */
  localOnly: boolean
  product: string
  currentVersion: string
  platform: string
  arch: string
  defaultChannel: UpdateChannel
  /** The channel that the environment demands, whatever the user has chosen. */
  channelOverride: UpdateChannel | null
  releasesUrl: string
  /** The format in which the server publishes releases. */
  source: ReleaseSource['name']
  /** Where the release file lies, with names in braces for what differs: "{base}/{product}/{channel}/latest.json". */
  endpointTemplate: string
  checkIntervalMs: number
  /** How long to wait after the first failed check. Each further one doubles it. */
  failureRetryMs: number
  requestTimeoutMs: number
  maxAttempts: number
  retryBaseMs: number
  /** A download fails when nothing arrives for so long. */
  downloadStallMs: number
  maxDownloadBytes: number
  /** The kinds of installers that this system can use, the preferred one first. */
  artifactKinds: readonly ArtifactKind[]
  /** The key that verifies releases. Null: signatures aren't checked. */
  publicKey: string | null
  /** The folder for downloaded installers. */
  dir: string
  stateFile: string
  install: { appId: string; productName: string; appBundleName: string; appPath: string | null }
}

const PRODUCT = 'plovin-arbenza-client'
const APP_ID = 'com.plovin.arbenza'
const PRODUCT_NAME = 'Plovin Arbenza'
/** This address leads nowhere. Whoever runs a release server sets the right one in PLOVIN_RELEASES_URL. */
const DEFAULT_RELEASES_URL = 'https://releases.plovin.invalid'
const DEFAULT_ENDPOINTS: Record<ReleaseSource['name'], string> = {
  'version-json': '{base}/{product}/preview/version.json',
  'manifest-v1': '{base}/{product}/{channel}/latest.json',
}
const HOUR = 3_600_000
const DAY = 24 * HOUR

const KINDS = { windows: ['exe'], mac: ['zip', 'dmg'], linux: ['zip'] } as const
const BUNDLE_NAMES = { windows: 'Plovin Arbenza.exe', mac: 'Plovin Arbenza.app', linux: 'plovin-arbenza' }

export function loadUpdateConfig(env: Env, runtime: UpdateRuntime): UpdateConfig {
  const { version, platform, arch, userDataDir, packaged, testMode, exePath } = runtime
  const family = osFamily(platform)
  const releasesUrl = (read(env, 'PLOVIN_RELEASES_URL') ?? DEFAULT_RELEASES_URL).replace(/\/+$/, '')
  const source = read(env, 'PLOVIN_UPDATE_SOURCE') === 'manifest-v1' ? 'manifest-v1' : 'version-json'
  const endpointTemplate = read(env, 'PLOVIN_UPDATE_ENDPOINT') ?? DEFAULT_ENDPOINTS[source]
  const publicKey = read(env, 'PLOVIN_UPDATE_PUBLIC_KEY')
  const checkIntervalMs = positiveInt(read(env, 'PLOVIN_UPDATE_INTERVAL_MS')) ?? DAY
  const reason = disabledReason(env, runtime, releasesUrl, endpointTemplate)
  const dir = join(userDataDir, 'updates')

  return {
    enabled: reason === null,
    disabledReason: reason,
    localOnly: testMode,
    product: PRODUCT,
    currentVersion: version,
    platform,
    arch,
    defaultChannel: 'primary',
    channelOverride: parseChannel(env.PLOVIN_UPDATE_CHANNEL),
    releasesUrl,
    source,
    endpointTemplate,
    checkIntervalMs,
    failureRetryMs: Math.min(HOUR, checkIntervalMs),
    requestTimeoutMs: positiveInt(read(env, 'PLOVIN_UPDATE_TIMEOUT_MS')) ?? 15_000,
    maxAttempts: 3,
    retryBaseMs: 2000,
    downloadStallMs: 60_000,
    maxDownloadBytes: 2 ** 31,
    artifactKinds: KINDS[family],
    publicKey,
    dir,
    stateFile: join(dir, 'state.json'),
    install: {
      appId: APP_ID,
      productName: PRODUCT_NAME,
      appBundleName: BUNDLE_NAMES[family],
      appPath: packaged ? installedAppPath(exePath, platform) : null,
    },
  }
}

/** Why updates are off. Null: they are on. */
function disabledReason(
  env: Env,
  { packaged, testMode, platform }: UpdateRuntime,
  releasesUrl: string,
  endpointTemplate: string,
): string | null {
  const setting = read(env, 'PLOVIN_UPDATES')?.toLowerCase()
  if (setting === 'off') return 'turned off by PLOVIN_UPDATES=off'

  // An endpoint can name a server of its own, which is then asked in place of that in PLOVIN_RELEASES_URL.
  const hasOwnServer = !endpointTemplate.startsWith('{base}')
  const exampleEndpoint = endpointTemplate.replace(/\{[a-z]+\}/g, 'x')
  const testPlatform = testMode ? platform : null
  const releasesProblem = serverProblem('PLOVIN_RELEASES_URL', releasesUrl, testPlatform)
  if (releasesProblem) return releasesProblem
  if (hasOwnServer) {
    const endpointProblem = serverProblem('PLOVIN_UPDATE_ENDPOINT', exampleEndpoint, testPlatform)
    if (endpointProblem) return endpointProblem
  }

  if (!packaged && setting !== 'on') return 'development build (PLOVIN_UPDATES=on checks anyway)'
  if (new URL(hasOwnServer ? exampleEndpoint : releasesUrl).hostname.endsWith('.invalid')) {
    return 'no release server is set (PLOVIN_RELEASES_URL)'
  }
  // An installed application must never be replaced by something that can't be verified.
  if (packaged && !read(env, 'PLOVIN_UPDATE_PUBLIC_KEY')) {
    return 'no update key is set (PLOVIN_UPDATE_PUBLIC_KEY)'
  }
  return null
}

/**
 * Why the updater can't ask the server that a setting names. `testPlatform`: in test mode, the system that this runs
 * on, which has its own word for "this computer".
 */
function serverProblem(name: string, value: string, testPlatform: string | null): string | null {
  if (!URL.canParse(value)) return `${name} isn't a URL (${value})`
  if (testPlatform && !isLoopback(value)) {
    return `test run: ${name} must point to ${platformCopy(testPlatform).thisDevice} (got ${value})`
  }
  return isSafeAddress(new URL(value)) ? null : `${name} must use https (got ${value})`
}

/** Over a network, only https keeps others from changing what is fetched. */
const isSafeAddress = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && isLoopback(hostname))

/** Whether the updater may fetch from this address. */
export function allowedUrl({ localOnly }: Pick<UpdateConfig, 'localOnly'>, address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  if (url.username || url.password) return false
  if (localOnly && !isLoopback(url.hostname)) return false
  return isSafeAddress(url)
}

/** The address of the release file for this channel and computer. */
export function endpointUrl(config: UpdateConfig, channel: UpdateChannel): string {
  const { endpointTemplate, releasesUrl, product, platform, arch, currentVersion } = config
  const values: Record<string, string> = { product, channel, platform, arch, version: currentVersion }
  return endpointTemplate.replace(/\{([a-z]+)\}/g, (text, name) => {
    if (name === 'base') return releasesUrl
    if (name in values) return encodeURIComponent(values[name]!)
    return text
  })
}

export const userAgent = (
  { currentVersion, platform, arch }: Pick<UpdateConfig, 'currentVersion' | 'platform' | 'arch'>,
  channel: UpdateChannel,
) => `${PRODUCT_NAME.replace(/\s/g, '')}/${currentVersion} (${platform}; ${arch}; ${channel})`

export function parseChannel(value: unknown): UpdateChannel | null {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : null
  return UPDATE_CHANNELS.find(channel => channel === text) ?? null
}

export const resolveChannel = (
  override: unknown,
  stored: unknown,
  fallback: UpdateChannel = 'primary',
): UpdateChannel => parseChannel(override) ?? parseChannel(stored) ?? fallback

/**
 * What an update replaces: a program, a bundle or a folder, depending
 * on the system. Null: the program isn't where it belongs.
 */
function installedAppPath(exePath: string, platform: string): string | null {
  const family = osFamily(platform)
  if (family === 'mac') return /^(.*\.app)\/Contents\/MacOS\/[^/]+$/.exec(exePath)?.[1] ?? null
  if (family === 'windows') return /\.exe$/i.test(exePath) ? exePath : null
  return installationFolder(exePath)
}

/** The folder of an installation on Linux. The program that the user starts lies in it. */
export const installationFolder = (exePath: string): string => dirname(exePath)

/** A variable of the environment. Null when it is unset or blank. */
const read = (env: Env, name: string): string | null => env[name]?.trim() || null

function positiveInt(text: string | null): number | null {
  const number = Number(text)
  return text && Number.isInteger(number) && number > 0 ? number : null
}
