// Whose token it is, and what SonarQube it opens.

import type { SonarLogin } from '../../../common/connections'
import { exchange, ServiceError, type WebAnswer, wordOf } from '../common/web'
import { PLATFORM } from './settings'

export interface SonarAccount {
  user: string
  organization: string | null
  /** "SonarQube Server 2025.1 · Enterprise Edition" */
  instance: string
  tokenExpiry: string | null
}

/** The oldest that the MCP server works with. */
const OLDEST_MAJOR = 25

/** Community Builds count from the year's two digits, servers from the whole year. */
const FIRST_SERVER_MAJOR = 2000

const EDITION: Record<string, string> = {
  developer: 'Developer Edition',
  enterprise: 'Enterprise Edition',
  datacenter: 'Data Center Edition',
}

type Ask = <T>(path: string, withToken?: boolean) => Promise<WebAnswer<T>>

/** Throws a sentence. */
export async function checkAccount(login: SonarLogin, signal?: AbortSignal): Promise<SonarAccount> {
  const { platform, url, token } = login
  const ask: Ask = (path, withToken = true) =>
    exchange(url + path, {
      headers: { accept: 'application/json', ...(withToken && { authorization: `Bearer ${token}` }) },
      signal,
    })
  const version = await versionAt(new URL(url).host, ask)
  if (platform === 'server' && version.major < OLDEST_MAJOR) {
    throw new ServiceError(
      `SonarQube ${version.label} is too old for the SonarQube MCP Server (it needs Server 2025.1 or Community Build 25.1 and later).`,
    )
  }
  const { user, tokenExpiry } = await userOf(ask)
  return platform === 'server'
    ? { user, tokenExpiry, organization: null, instance: await instanceOf(version, ask) }
    : {
        user,
        tokenExpiry,
        organization: await organizationOf(login, user, ask),
        instance: PLATFORM[platform],
      }
}

interface Version {
  major: number
  /** "2025.1" */
  label: string
}

async function versionAt(host: string, ask: Ask): Promise<Version> {
  const { status, text } = await ask('/api/server/version', false)
  if (status >= 300 && status < 400) {
    throw new ServiceError(`${host} redirects (HTTP ${status}). Enter the address SonarQube is served at.`)
  }
  const found = /^\s*((\d+)\.\d+)[\d.]*\s*$/.exec(text)
  if (status !== 200 || !found) {
    throw new ServiceError(`${host} doesn’t answer like a SonarQube server (HTTP ${status}).`)
  }
  return { major: Number(found[2]), label: found[1]! }
}

async function userOf(ask: Ask) {
  const { status, json, headers } = await ask<{ isLoggedIn?: boolean; login?: string }>('/api/users/current')
  if (status === 401 || status === 403 || (status === 200 && json && !json.isLoggedIn)) {
    throw new ServiceError('SonarQube rejected the token: it was revoked, it expired, or it was mistyped.')
  }
  const user = wordOf(json?.login)
  if (status !== 200 || !user) throw new ServiceError(`SonarQube couldn’t check the token (HTTP ${status}).`)
  const expiry = headers.get('sonarqube-authentication-token-expiration') ?? ''
  const expires = new Date(expiry.replace(/([+-]\d\d)(\d\d)$/, '$1:$2'))
  return { user, tokenExpiry: Number.isNaN(expires.getTime()) ? null : expires.toISOString() }
}

async function organizationOf({ platform, organization }: SonarLogin, user: string, ask: Ask) {
  const { status, json } = await ask<{ organizations?: { key?: unknown }[] }>(
    '/api/organizations/search?member=true&ps=100',
  )
  if (status !== 200 || !json) {
    throw new ServiceError(`SonarQube couldn’t list your organizations (HTTP ${status}).`)
  }
  const keys = (json.organizations ?? []).flatMap(({ key }) => wordOf(key) ?? [])
  const all = keys.join(', ')
  if (organization) {
    if (keys.includes(organization)) return organization
    const others = all && ` Organizations for this token: ${all}.`
    throw new ServiceError(`${user} isn’t a member of “${organization}”.${others}`)
  }
  if (keys.length > 1) {
    throw new ServiceError(
      `This token reaches several organizations: ${all}. Enter the one the pipeline should use.`,
    )
  }
  if (!keys[0]) throw new ServiceError(`${user} doesn’t belong to any organization on ${PLATFORM[platform]}.`)
  return keys[0]
}

async function instanceOf({ major, label }: Version, ask: Ask): Promise<string> {
  const { json } = await ask<{ edition?: string }>('/api/navigation/global')
  const edition = json?.edition && Object.hasOwn(EDITION, json.edition) && EDITION[json.edition]
  if (edition) return `SonarQube Server ${label} · ${edition}`
  return `SonarQube ${major < FIRST_SERVER_MAJOR ? 'Community Build' : 'Server'} ${label}`
}
