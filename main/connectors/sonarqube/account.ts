// Finds out whose token the user has given us, and for which SonarQube.

import type { SonarLogin } from '../../../common/connections'
import { exchange, ServiceError, type WebAnswer, wordOf } from '../common/web'
import { PLATFORM } from './settings'

/**
 * What a token turned out to give access to, filled in only after the checks in checkAccount have
 * passed.
 */
export interface SonarAccount {
  user: string
  /**
   * Null for a server. On the cloud platforms checkAccount either finds a key or throws.
   */
  organization: string | null
  /** "SonarQube Server 2025.1 · Enterprise Edition" */
  instance: string
  /**
   * An ISO 8601 time in UTC. Null when the answer names no expiry, or one that can't be read as a
   * date.
   */
  tokenExpiry: string | null
}

/** The oldest major version that the MCP server works with. */
const OLDEST_MAJOR = 25

/** Both are numbered by the year: Community Builds as 25.1, and servers as 2025.1. */
const FIRST_SERVER_MAJOR = 2000

/**
 * Keyed by the edition as the server reports it. An edition that isn't listed here falls back to a
 * name made from the version alone.
 */
const EDITION: Record<string, string> = {
  developer: 'Developer Edition',
  enterprise: 'Enterprise Edition',
  datacenter: 'Data Center Edition',
}

/**
 * The path is appended to the login's URL as it stands, so it has to start with a slash. The token
 * goes along unless the caller turns it off.
 */
type Ask = <T>(path: string, options?: { withToken: boolean }) => Promise<WebAnswer<T>>

/** Throws a `ServiceError` when the token can't be used. */
export async function checkAccount(login: SonarLogin, signal?: AbortSignal): Promise<SonarAccount> {
  const { platform, url, token } = login
  const ask: Ask = (path, { withToken } = { withToken: true }) =>
    exchange(url + path, {
      headers: { accept: 'application/json', ...(withToken && { authorization: `Bearer ${token}` }) },
      signal,
    })
  // Asked first and without the token, so an address that redirects or isn't SonarQube fails
  // before the token is sent to it.
  const version = await versionAt(new URL(url).host, ask)
  // Only servers have to meet the minimum. Version 10.7 has major 10 and is refused, while 25.1
  // (major 25) and 2025.1 (major 2025) both pass.
  if (platform === 'server' && version.major < OLDEST_MAJOR) {
    throw new ServiceError(
      `SonarQube ${version.label} is too old for the SonarQube MCP Server (it needs Server 2025.1 or Community Build 25.1 and later).`,
    )
  }

  // Comes before the organization lookup, whose error messages name the user.
  const { user, tokenExpiry } = await userOf(ask)
  if (platform === 'server') {
    return { user, tokenExpiry, organization: null, instance: await instanceOf(version, ask) }
  }
  const organization = await organizationOf(login, user, ask)
  return { user, tokenExpiry, organization, instance: PLATFORM[platform] }
}

interface Version {
  major: number
  /** "2025.1" */
  label: string
}

async function versionAt(host: string, ask: Ask): Promise<Version> {
  const { status, text } = await ask('/api/server/version', { withToken: false })
  if (status >= 300 && status < 400) {
    throw new ServiceError(`${host} redirects (HTTP ${status}). Enter the address SonarQube is served at.`)
  }
  // "2025.1.0.102418"
  const [, label, major] = /^\s*((\d+)\.\d+)[\d.]*\s*$/.exec(text) ?? []
  // The label is undefined when the whole text isn't a version number, as with an HTML page.
  // "2025.1.0.102418" gives the label "2025.1" and the major "2025".
  if (status !== 200 || !label) {
    throw new ServiceError(`${host} doesn’t answer like a SonarQube server (HTTP ${status}).`)
  }
  return { major: Number(major), label }
}

async function userOf(ask: Ask) {
  const { status, json, headers } = await ask<{ isLoggedIn?: boolean; login?: string }>('/api/users/current')
  // A status of 200 isn't proof of a good token: the JSON may still say that nobody is logged in.
  // A 200 without JSON falls through to the general error below.
  if (status === 401 || status === 403 || (status === 200 && json && !json.isLoggedIn)) {
    throw new ServiceError('SonarQube rejected the token: it was revoked, it expired, or it was mistyped.')
  }
  const user = wordOf(json?.login)
  if (status !== 200 || !user) throw new ServiceError(`SonarQube couldn’t check the token (HTTP ${status}).`)

  // Without the header this is an empty string, which makes an invalid date and so a null expiry
  // rather than an error.
  const expiry = headers.get('sonarqube-authentication-token-expiration') ?? ''
  // The time zone comes as "+0000", which JavaScript reads only as "+00:00".
  const expires = new Date(expiry.replace(/([+-]\d\d)(\d\d)$/, '$1:$2'))
  return { user, tokenExpiry: Number.isNaN(expires.getTime()) ? null : expires.toISOString() }
}

/** The organization that the user has typed, or the only one that the token reaches. */
async function organizationOf({ platform, organization }: SonarLogin, user: string, ask: Ask) {
  const { status, json } = await ask<{ organizations?: { key?: unknown }[] }>(
    '/api/organizations/search?member=true&ps=100',
  )
  if (status !== 200 || !json) {
    throw new ServiceError(`SonarQube couldn’t list your organizations (HTTP ${status}).`)
  }
  // An entry without a usable key becomes an empty array, which flatMap drops.
  const keys = (json.organizations ?? []).flatMap(({ key }) => wordOf(key) ?? [])
  const keysText = keys.join(', ')

  // A typed organization has to match a key exactly, including upper and lower case. The error
  // lists the keys that would work, if there are some.
  if (organization) {
    if (keys.includes(organization)) return organization
    const choice = keysText && ` Organizations for this token: ${keysText}.`
    throw new ServiceError(`${user} isn’t a member of “${organization}”.${choice}`)
  }

  // With several to choose from, the user has to decide; none is picked for them.
  if (keys.length > 1) {
    throw new ServiceError(
      `This token reaches several organizations: ${keysText}. Enter the one the pipeline should use.`,
    )
  }
  if (!keys[0]) throw new ServiceError(`${user} doesn’t belong to any organization on ${PLATFORM[platform]}.`)
  return keys[0]
}

/** "SonarQube Server 2025.1 · Enterprise Edition" */
async function instanceOf({ major, label }: Version, ask: Ask): Promise<string> {
  const { json } = await ask<{ edition?: string }>('/api/navigation/global')
  // Looks only at the table's own keys, so an edition called "constructor" isn't found on the
  // object's prototype. A missing or unknown edition isn't an error.
  const edition = json?.edition && Object.hasOwn(EDITION, json.edition) && EDITION[json.edition]
  if (edition) return `SonarQube Server ${label} · ${edition}`
  // Version 25.1 is below 2000 and becomes "SonarQube Community Build 25.1"; 2025.1 becomes
  // "SonarQube Server 2025.1".
  return `SonarQube ${major < FIRST_SERVER_MAJOR ? 'Community Build' : 'Server'} ${label}`
}
