// What a login may do in the user's Nginx Proxy Manager: deployments need it to change proxy hosts and certificates.

import type { ProxyAccess } from '../../../common/connections'
import { exchange, ServiceError, wordOf } from '../common/web'
import { type ProxyUser, refusesLogin, seesOnlyOwn } from './client'
import type { ProxyLogin } from './login'

/** Throws a `ServiceError` when the login doesn't work. */
export async function checkLogin(login: ProxyLogin, signal?: AbortSignal): Promise<ProxyAccess> {
  const { host } = new URL(login.url)
  // Asked before the password is sent: versionAt throws for a redirect, for a proxy that is still
  // starting and for a server that doesn't answer like Nginx Proxy Manager, so tokenFor isn't
  // reached for those.
  const version = await versionAt(login.url, host, signal)
  const token = await tokenFor(login, signal)
  const { status, json: user } = await exchange<ProxyUser>(`${login.url}/api/users/me?expand=permissions`, {
    headers: { authorization: `Bearer ${token}` },
    signal,
  })
  if (status !== 200 || !user) {
    throw new ServiceError(`Nginx Proxy Manager couldn’t read the user (HTTP ${status}).`)
  }
  if (user.is_disabled) throw new ServiceError(`${login.email} is disabled in Nginx Proxy Manager.`)

  const admin = user.roles?.includes('admin') ?? false
  const proxyHosts = wordOf(user.permissions?.proxy_hosts)
  const certificates = wordOf(user.permissions?.certificates)
  // Lacking rights don't make the login fail; the caller gets them as a list. An admin lacks none,
  // whatever the permissions say. For another user with "manage" on proxy hosts and "view" on
  // certificates, it is ['SSL Certificates'].
  const missing = [
    ...(admin || proxyHosts === 'manage' ? [] : ['Proxy Hosts']),
    ...(admin || certificates === 'manage' ? [] : ['SSL Certificates']),
  ]
  const name = wordOf(user.name) ?? login.email
  return { version, user: name, admin, proxyHosts, certificates, seesOnlyOwn: seesOnlyOwn(user), missing }
}

async function versionAt(url: string, host: string, signal?: AbortSignal): Promise<string> {
  const { status, json } = await exchange<{ status?: string; version?: Record<string, number> }>(
    `${url}/api/`,
    {
      signal,
    },
  )
  if (status >= 300 && status < 400) {
    throw new ServiceError(`${host} redirects (HTTP ${status}). Enter the address the admin is served at.`)
  }
  // After a start, nginx answers before the application behind it does.
  if (status >= 502 && status <= 504) {
    throw new ServiceError(
      `Nginx Proxy Manager on ${host} is still starting (HTTP ${status}): try again in a minute.`,
      {
        unreachable: true,
      },
    )
  }
  // A 200 alone proves little, as another web server may give one for this path too, so the body
  // must have the status and a version as well.
  if (status !== 200 || json?.status !== 'OK' || !json.version) {
    throw new ServiceError(`${host} doesn’t answer like Nginx Proxy Manager (HTTP ${status} at /api/).`)
  }
  // A part that wordOf has nothing for becomes "?", so the text has three places in any case, as
  // in "2.?.1".
  const { major, minor, revision } = json.version
  return [major, minor, revision].map(part => wordOf(part) ?? '?').join('.')
}

async function tokenFor({ url, email, password }: ProxyLogin, signal?: AbortSignal): Promise<string> {
  const { status, json } = await exchange<{
    token?: string
    requires_2fa?: boolean
    error?: { message?: unknown }
  }>(`${url}/api/tokens`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ identity: email, secret: password }),
    signal,
  })
  // Looked at before the token, since an answer without one would otherwise end in the general
  // message below.
  if (json?.requires_2fa) {
    throw new ServiceError(
      'This user signs in with two-factor authentication, which Plovin can’t complete. Use a dedicated user without it.',
    )
  }
  // Only undefined brings in the default '' of refusesLogin; a null would be tested as the word
  // "null".
  const message = wordOf(json?.error?.message) ?? undefined
  if (refusesLogin(status, message)) {
    throw new ServiceError('Nginx Proxy Manager rejected the email or password.')
  }
  // A 500 with the message "x" gives "(HTTP 500: x)", and one without a message "(HTTP 500)".
  if (!json?.token) {
    const reason = message ? `: ${message}` : ''
    throw new ServiceError(`Nginx Proxy Manager couldn’t sign in (HTTP ${status}${reason}).`)
  }
  return json.token
}
