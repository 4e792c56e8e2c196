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
  /** False: what runs is a checkout. */
  packaged: boolean
  testMode: boolean
  /** The program that the user starts. */
  exePath: string
}

export interface UpdateConfig {
  enabled: boolean
  disabledReason: string | null
  /** Only this computer may be asked. */
  localOnly: boolean
  product: string
  currentVersion: string
  platform: string
  arch: string
  defaultChannel: UpdateChannel
  channelOverride: UpdateChannel | null
  releasesUrl: string
  source: ReleaseSource['name']
  endpointTemplate: string
  checkIntervalMs: number
  failureRetryMs: number
  requestTimeoutMs: number
  maxAttempts: number
  retryBaseMs: number
  downloadStallMs: number
  maxDownloadBytes: number
  /** What this installation can use, preferred first. */
  artifactKinds: readonly ArtifactKind[]
  publicKey: string | null
  dir: string
  stateFile: string
  install: { appId: string; productName: string; appBundleName: string; appPath: string | null }
}

const PRODUCT = 'plovin-arbenza-client'
const APP_ID = 'com.plovin.arbenza'
const PRODUCT_NAME = 'Plovin Arbenza'
/** Leads nowhere until somebody who runs a release server names it. */
const DEFAULT_RELEASES_URL = 'https://releases.plovin.invalid'
const DEFAULT_ENDPOINTS: Record<ReleaseSource['name'], string> = {
  'version-json': '{base}/{product}/preview/version.json',
  'manifest-v1': '{base}/{product}/{channel}/latest.json',
}
const HOUR = 3_600_000
const DAY = 24 * HOUR

const KINDS = { windows: ['exe'], mac: ['zip', 'dmg'], linux: ['zip'] } as const
const BUNDLES = { windows: 'Plovin Arbenza.exe', mac: 'Plovin Arbenza.app', linux: 'plovin-arbenza' }

export function loadUpdateConfig(env: Env, runtime: UpdateRuntime): UpdateConfig {
  const { version, platform, arch, userDataDir, packaged, testMode, exePath } = runtime
  const family = osFamily(platform)
  const releasesUrl = (read(env, 'PLOVIN_RELEASES_URL') ?? DEFAULT_RELEASES_URL).replace(/\/+$/, '')
  const named = read(env, 'PLOVIN_UPDATE_SOURCE')
  const source = named === 'manifest-v1' ? named : 'version-json'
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
      appBundleName: BUNDLES[family],
      appPath: packaged ? installedAppPath(exePath, platform) : null,
    },
  }
}

function disabledReason(
  env: Env,
  { packaged, testMode, platform }: UpdateRuntime,
  releasesUrl: string,
  endpointTemplate: string,
): string | null {
  const wish = read(env, 'PLOVIN_UPDATES')?.toLowerCase()
  if (wish === 'off') return 'turned off by PLOVIN_UPDATES=off'
  const problem = (name: string, value: string) => serverProblem(name, value, testMode && platform)
  const usesBase = endpointTemplate.startsWith('{base}')
  const template = endpointTemplate.replace(/\{[a-z]+\}/g, 'x')
  const wrong =
    problem('PLOVIN_RELEASES_URL', releasesUrl) ??
    (usesBase ? null : problem('PLOVIN_UPDATE_ENDPOINT', template))
  if (wrong) return wrong
  if (!packaged && wish !== 'on') return 'development build (PLOVIN_UPDATES=on checks anyway)'
  if (new URL(usesBase ? releasesUrl : template).hostname.endsWith('.invalid')) {
    return 'no release server is set (PLOVIN_RELEASES_URL)'
  }
  // What can't be verified must never replace what runs.
  if (packaged && !read(env, 'PLOVIN_UPDATE_PUBLIC_KEY')) {
    return 'no update key is set (PLOVIN_UPDATE_PUBLIC_KEY)'
  }
  return null
}

/** `testedOn`: in test mode, the platform whose words are used. */
function serverProblem(name: string, value: string, testedOn: string | false): string | null {
  if (!URL.canParse(value)) return `${name} isn't a URL (${value})`
  if (testedOn && !isLoopback(value)) {
    return `test run: ${name} must point to ${platformCopy(testedOn).thisDevice} (got ${value})`
  }
  return isSafe(new URL(value)) ? null : `${name} must use https (got ${value})`
}

const isSafe = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && isLoopback(hostname))

/** Whether the updater may fetch from there. */
export function allowedUrl({ localOnly }: Pick<UpdateConfig, 'localOnly'>, address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  return !url.username && !url.password && (!localOnly || isLoopback(url.hostname)) && isSafe(url)
}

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

/** What an update replaces; null: nothing that can be. */
function installedAppPath(exePath: string, platform: string): string | null {
  const family = osFamily(platform)
  if (family === 'mac') return /^(.*\.app)\/Contents\/MacOS\/[^/]+$/.exec(exePath)?.[1] ?? null
  if (family === 'windows') return /\.exe$/i.test(exePath) ? exePath : null
  return installationFolder(exePath)
}

/** On Linux: what the user starts lies in it. */
export const installationFolder = (exePath: string): string => dirname(exePath)

const read = (env: Env, name: string): string | null => env[name]?.trim() || null

function positiveInt(text: string | null): number | null {
  const number = Number(text)
  return text && Number.isInteger(number) && number > 0 ? number : null
}
