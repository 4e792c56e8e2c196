// Proxy hosts and certificates of the user's Nginx Proxy Manager: how a name leads to a container. Everything here
// fails with a ProxyError.

import type { ProxyLogin } from './login'
import { marked, unmarked, withRefusal } from './mark'
import { type OnRequest, ProxyError, req } from './request'

export interface ProxySession {
  base: string
  token: string
}

export interface ProxyHost {
  id: number
  domain_names: string[]
  forward_scheme?: 'http' | 'https'
  forward_host: string
  forward_port: number
  /** 0 when the host has no certificate. */
  certificate_id: number
  enabled: boolean
  /** The list of those who may see it; 0: everybody may. */
  access_list_id?: number
  locations?: { path: string; forward_host: string; forward_port: number | string }[] | null
  /** The user's own settings, in nginx's language. */
  advanced_config?: string | null
  /** Whether nginx has taken the host over. Otherwise the proxy's own page answers under the name. */
  meta?: { nginx_online?: boolean; nginx_err?: string | null }
}

export interface FoundCertificate {
  id: number
  name: string
}

interface ProxyTarget {
  hostname: string
  forwardHost: string
  forwardPort: number
  /** A value that the proxy answers with once it leads there. */
  mark?: string
}

const HOSTS = '/api/nginx/proxy-hosts'
const CERTIFICATES = '/api/nginx/certificates'

export async function signIn(login: ProxyLogin, signal?: AbortSignal): Promise<ProxySession> {
  const base = login.url.replace(/\/+$/, '')
  const body = { identity: login.email, secret: login.password }
  const answer = await req<{ token?: string; requires_2fa?: boolean } | undefined>(base, '/api/tokens', {
    method: 'POST',
    body,
    signal,
  }).catch(error => {
    if (!refusesLogin(error.status, error.message)) throw error
    const { status, request } = error as ProxyError
    const message = 'Nginx Proxy Manager refused the saved login (wrong email or password).'
    throw new ProxyError(message, { status, request, refused: true })
  })
  if (answer?.requires_2fa) {
    throw new ProxyError('The saved user has two-factor authentication on; Plovin can’t complete it.')
  }
  if (!answer?.token) throw new ProxyError('Nginx Proxy Manager didn’t return a token.')
  return { base, token: answer.token }
}

/** Some releases answer a wrong password with 400. */
export const refusesLogin = (status: number | undefined, message = ''): boolean =>
  status === 401 || status === 403 || /invalid email or password/i.test(message)

export interface ProxyUser {
  name?: string
  roles?: string[]
  is_disabled?: boolean
  permissions?: { proxy_hosts?: unknown; certificates?: unknown; visibility?: unknown }
}

export const seesOnlyOwn = ({ roles, permissions }: ProxyUser): boolean =>
  !roles?.includes('admin') && permissions?.visibility === 'user'

/** Whether somebody else may have a proxy host of this name there, which the saved user isn't shown. */
export async function mayBeHidden(
  session: ProxySession,
  hostname: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const { base, token } = session
  const user = await req<ProxyUser>(base, '/api/users/me?expand=permissions', { token, signal })
  return seesOnlyOwn(user) && !(await findProxyHost(session, hostname, signal))
}

// ── Proxy hosts ──────────────────────────────────────────────────────────────────────────────────────────────────

export const listProxyHosts = async (
  { base, token }: ProxySession,
  signal?: AbortSignal,
): Promise<ProxyHost[]> => {
  const hosts = (await req<ProxyHost[] | undefined>(base, HOSTS, { token, signal })) ?? []
  if (Array.isArray(hosts)) return hosts
  throw new ProxyError('Nginx Proxy Manager didn’t return its proxy hosts.')
}

export async function findProxyHost(
  session: ProxySession,
  hostname: string,
  signal?: AbortSignal,
): Promise<ProxyHost | undefined> {
  const lowerCaseName = hostname.toLowerCase()
  const hosts = await listProxyHosts(session, signal)
  return hosts.find(({ domain_names }) => domain_names.some(name => name.toLowerCase() === lowerCaseName))
}

/**
 * Leads the name to the target. An existing host keeps everything else that the user has set, but when it has no certificate, it
 * gets the given one.
 */
export async function upsertProxyHost(
  { base, token }: ProxySession,
  existing: ProxyHost | undefined,
  { hostname, forwardHost, forwardPort, mark }: ProxyTarget,
  certificate?: FoundCertificate & { isForced?: boolean },
  signal?: AbortSignal,
  onRequest?: OnRequest,
): Promise<ProxyHost> {
  const options = { token, signal, onRequest }
  const forced = certificate !== undefined && certificate.isForced !== false
  const target = {
    forward_scheme: 'http',
    forward_host: forwardHost,
    forward_port: forwardPort,
    ...(mark && { advanced_config: marked(existing?.advanced_config, mark) }),
  }

  if (!existing) {
    const body = {
      domain_names: [hostname],
      advanced_config: '',
      ...target,
      access_list_id: 0,
      ...certificateSettings(certificate?.id ?? 0, { forced }),
      hsts_enabled: false,
      hsts_subdomains: false,
      caching_enabled: false,
      block_exploits: true,
      allow_websocket_upgrade: true,
      meta: {},
      locations: [],
    }
    const host = await req<ProxyHost | undefined>(base, HOSTS, { ...options, method: 'POST', body })
    if (!host?.id) throw new ProxyError('Nginx Proxy Manager didn’t return the proxy host.')
    return host
  }

  const path = `${HOSTS}/${existing.id}`
  const newCertificate =
    certificate && !existing.certificate_id && certificateSettings(certificate.id, { forced })
  const host = await req<ProxyHost>(base, path, {
    ...options,
    method: 'PUT',
    // Nginx Proxy Manager has a request that only enables a host. But that would bring it back without its access list, open to
    // everybody.
    body: { ...target, ...newCertificate, enabled: true },
  })
  return { ...existing, ...host, enabled: true }
}

/** `forced`: visitors who come over HTTP are sent on to HTTPS. */
const certificateSettings = (id: number, { forced }: { forced: boolean }) => ({
  certificate_id: id,
  ssl_forced: forced,
  http2_support: id > 0,
})

const change = ({ base, token }: ProxySession, id: number, body: object, signal?: AbortSignal) =>
  req<ProxyHost>(base, `${HOSTS}/${id}`, { method: 'PUT', token, body, signal })

export const setCertificate = (
  session: ProxySession,
  id: number,
  certificateId: number,
  options: { forced: boolean },
  signal?: AbortSignal,
): Promise<ProxyHost> => change(session, id, certificateSettings(certificateId, options), signal)

/**
 * To be called after each request for a certificate: the host comes back from it without its access list, open to everybody,
 * until it is written anew. `isRefused`: Let's Encrypt has refused the certificate, which is noted in the host's settings.
 */
export const restoreProxyHost = (
  session: ProxySession,
  { id, advanced_config }: Pick<ProxyHost, 'id' | 'advanced_config'>,
  { isRefused }: { isRefused: boolean },
): Promise<ProxyHost> => {
  const settings = isRefused ? withRefusal(advanced_config) : (advanced_config ?? '')
  return change(session, id, { enabled: true, advanced_config: settings })
}

/** Writes the host anew as it is, which brings its access list back. */
export const rewriteProxyHost = (session: ProxySession, id: number): Promise<ProxyHost> =>
  change(session, id, { enabled: true })

/**
 * Leads the host back to what it showed before. That is no version of ours as a rule, so the mark of one is taken out of its
 * settings.
 */
export const pointProxyHost = (
  session: ProxySession,
  { id, advanced_config }: Pick<ProxyHost, 'id' | 'advanced_config'>,
  target: Pick<ProxyHost, 'forward_scheme' | 'forward_host' | 'forward_port'>,
  signal?: AbortSignal,
): Promise<ProxyHost> =>
  change(session, id, { ...target, advanced_config: unmarked(advanced_config) }, signal)

export const disableProxyHost = (
  { base, token }: ProxySession,
  id: number,
  signal?: AbortSignal,
): Promise<unknown> => req(base, `${HOSTS}/${id}/disable`, { method: 'POST', token, signal })

// ── Certificates ─────────────────────────────────────────────────────────────────────────────────────────────────

interface Certificate {
  id?: number
  nice_name?: string
  domain_names?: string[]
  expires_on?: string | null
}

const DAY_MS = 86_400_000
const ISSUE_MS = 240_000

/** Empty also when the list can't be had. */
const listCertificates = async (
  { base, token }: ProxySession,
  signal: AbortSignal | undefined,
): Promise<Certificate[]> => {
  const list = await req<Certificate[] | undefined>(base, CERTIFICATES, { token, signal }).catch(error => {
    if (signal?.aborted) throw error
  })
  return list ?? []
}

/** A certificate that covers all the names, and is good for another day. */
export async function findCertificate(
  session: ProxySession,
  names: readonly string[],
  signal?: AbortSignal,
): Promise<FoundCertificate | undefined> {
  const fits = ({ domain_names = [], expires_on }: Certificate) =>
    names.every(name => domain_names.some(pattern => covers(pattern, name))) &&
    !endsWithin(DAY_MS, expires_on)
  const certificate = (await listCertificates(session, signal)).find(fits)
  return certificate && withName(certificate)
}

/** Whether the certificate has run out, so that browsers warn of it. */
export const hasExpired = async (session: ProxySession, id: number, signal?: AbortSignal): Promise<boolean> =>
  (await listCertificates(session, signal)).some(one => one.id === id && endsWithin(0, one.expires_on))

/** Whether a certificate's name is good for the host. "*.example.com" covers "shop.example.com", but not "a.shop.example.com". */
function covers(certificateName: string, hostname: string): boolean {
  const name = hostname.toLowerCase()
  const pattern = certificateName.toLowerCase()
  return pattern === name || pattern === `*${name.slice(name.indexOf('.'))}`
}

const endsWithin = (ms: number, end: string | null | undefined): boolean =>
  Boolean(end) && timeOf(end!) - Date.now() <= ms

/** Nginx Proxy Manager writes "2027-03-01 10:00:00", and means UTC. */
const timeOf = (text: string) =>
  Date.parse(/^[\d-]+ [\d:]+$/.test(text) ? `${text.replace(' ', 'T')}Z` : text)

const withName = ({ id, nice_name, domain_names = [] }: Certificate): FoundCertificate => ({
  id: id!,
  name: nice_name || domain_names.join(', '),
})

/** Asks for a certificate of Let's Encrypt, which visits the names for it. Meanwhile nobody else gets an answer there. */
export async function requestCertificate(
  { base, token }: ProxySession,
  names: readonly string[],
  email: string,
  signal?: AbortSignal,
  onRequest?: OnRequest,
): Promise<FoundCertificate> {
  const nice_name = names.join(', ')
  const ask = (meta: object) =>
    req<Certificate | undefined>(base, CERTIFICATES, {
      method: 'POST',
      token,
      body: { provider: 'letsencrypt', nice_name, domain_names: names, meta },
      signal,
      timeoutMs: ISSUE_MS,
      onRequest,
    })
  const account = { letsencrypt_email: email, letsencrypt_agree: true }
  const certificate = await ask({ ...account, dns_challenge: false }).catch((error: ProxyError) => {
    if (error.status !== 400 || !/additional propert/i.test(error.message)) throw error
    onRequest?.(
      'Nginx Proxy Manager 2.13+ takes the account’s email for Let’s Encrypt: asking again without it.',
    )
    return ask({ dns_challenge: false })
  })
  if (!certificate?.id) throw new ProxyError('Nginx Proxy Manager didn’t return the certificate.')
  return withName({ nice_name, ...certificate })
}
