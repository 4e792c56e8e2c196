// Which SonarQube the user works with, and their token for it, kept sealed on this machine.

import type { SonarLogin, SonarPlatform, SonarQubeConfig } from '../../../common/connections'
import { config } from '../../core/config'
import { OS } from '../../core/platform'
import { remember } from '../../core/process'
import { clearSealed, readSealed } from '../../integrations'
import { serverAddress } from '../common/addresses'
import { ensureReadable } from '../common/kept'
import { ServiceError } from '../common/web'

export const PLATFORM: Record<SonarPlatform, string> = {
  cloud: 'SonarQube Cloud',
  cloud_us: 'SonarQube Cloud (US)',
  server: 'SonarQube Server',
}

/** Null: the user hasn't set it up. */
export async function readConfig(): Promise<SonarQubeConfig | null> {
  const saved = (await readSealed('sonarqube', 'token')) as SonarQubeConfig | undefined
  if (!saved?.token) return null
  // Logs and messages then have this name in place of the token.
  remember('SonarQube token', saved.token)
  return saved
}

export const forgetConfig = (): void => clearSealed('sonarqube', 'token')

export type ScannerAccess = SonarLogin & { label: string }

/** What a scan of the code needs. Null: SonarQube isn't set up on this computer. */
export async function scannerAccess(): Promise<ScannerAccess | null> {
  const saved = await readConfig()
  if (!saved) return null
  const { platform, url, organization, token } = saved
  return { platform, label: PLATFORM[platform], url, organization, token }
}

/** SonarQube Cloud has two regions, each with addresses of its own. */
export const cloudAddresses = (platform: Exclude<SonarPlatform, 'server'>) => {
  const { sonarCloudUrl, sonarCloudMcpUrl, sonarCloudUsUrl, sonarCloudUsMcpUrl } = config()
  return platform === 'cloud'
    ? { url: sonarCloudUrl, mcpUrl: sonarCloudMcpUrl }
    : { url: sonarCloudUsUrl, mcpUrl: sonarCloudUsMcpUrl }
}

/** Checks what the panel has sent. Without a token, the saved one is taken, but only for the same address. */
export async function loginFrom(input: unknown): Promise<SonarLogin> {
  const typed = (input ?? {}) as Record<string, unknown>
  const platform = typed.platform as SonarPlatform
  if (typeof platform !== 'string' || !Object.hasOwn(PLATFORM, platform)) {
    throw new ServiceError('Choose SonarQube Cloud or SonarQube Server.')
  }
  const onServer = platform === 'server'
  const url = onServer ? normalizeServerUrl(typed.url) : cloudAddresses(platform).url
  const organization = onServer ? null : String(typed.organization ?? '').trim() || null
  if (organization && !/^[\w.-]{1,255}$/.test(organization)) {
    throw new ServiceError('That isn’t a valid organization key.')
  }
  const token = (typeof typed.token === 'string' && typed.token.trim()) || (await tokenAt(platform, url))
  if (!token) throw new ServiceError('Paste a SonarQube user token.')
  if (!/^[\x21-\x7e]{1,512}$/.test(token)) throw new ServiceError('That doesn’t look like a SonarQube token.')
  if (/^sq[ap]_/.test(token)) {
    throw new ServiceError(
      'That is an analysis token (project or global). The MCP server needs a user token: My Account › Security › Generate Tokens, type “User Token”.',
    )
  }
  remember('SonarQube token', token)
  return { platform, url, organization, token }
}

/** The saved token, if it is for that address. */
async function tokenAt(platform: SonarPlatform, url: string): Promise<string | null> {
  await ensureReadable('sonarqube', 'token')
  const saved = await readConfig()
  return saved?.platform === platform && saved.url === url ? saved.token : null
}

const normalizeServerUrl = (typed: unknown): string =>
  serverAddress(typed, {
    missing: 'Enter the URL of your SonarQube Server.',
    login: 'paste the token below',
    plain: `Use https for a server outside ${OS.thisDevice} and your local network: the token travels with every call.`,
  })
