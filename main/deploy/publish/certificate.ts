// Whether an address gets a certificate of its own, and whether visitors reach it through Cloudflare's proxy: the one
// depends on the other.

import { formatWhen } from '../../../common/times'
import {
  certificateCauses,
  type FoundCertificate,
  findCertificate,
  findProxyHost,
  isLimited,
  isLocalHost,
  ProxyError,
  type ProxyHost,
  type ProxySession,
  readProxyLogin,
  refusedAt,
  requestCertificate,
  restoreProxyHost,
  setCertificate,
  withAsked,
} from '../../connectors'
import { siteOrigin } from '../../core/config'
import { retry } from '../../core/retry'
import { httpCheck, isCloudflareCircle } from '../checks/http-check'
import { asksForPassword, becomesSteady, hasSwitched } from '../checks/served'
import { zoneSslMode } from '../dns/records'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { DeployPlan, StepContext } from '../steps/records'
import type { Pace } from '../steps/retry'
import type { DnsRecord } from '../way-back/records'
import { UNHEARD_S, whileAsking } from './guard'
import { httpsOnly } from './https-only'
import { onProxy } from './proxy-session'

/** How visitors get to the address. */
interface Served {
  /** The record leads to Cloudflare's proxy. */
  proxied: boolean
  /** What the user should know of the address, as "no certificate on the proxy". Null: all is well. */
  note: string | null
}

const TRIES = 2
/** Seconds between the two. */
const WAIT_S = 20
const HOUR_MS = 3_600_000
/**
 * How long no certificate is asked for after Let's Encrypt has refused one, while people use the address: each request takes it
 * offline for seconds.
 */
const NOT_AGAIN_MS = { test: HOUR_MS, production: 7 * 24 * HOUR_MS }

/**
 * Gives the address a certificate where it needs one. `point` writes the DNS record: while the certificate is asked for, the
 * address must not lead to Cloudflare's proxy, or Let's Encrypt couldn't visit it.
 */
export async function ensureTls(
  context: StepContext,
  point: (options: { proxied: boolean }) => Promise<{ record: DnsRecord }>,
  pace: Pace,
): Promise<Served> {
  const { plan, setup, environment, liveVersion, signal, add, activity } = context
  const { hostname, proxyId } = plan
  const isProduction = environment === 'production'
  const isInUse = Boolean(plan.previous || liveVersion)
  const served: Served = { proxied: Boolean(setup?.proxied), note: null }
  const mode = served.proxied ? await cloudflareMode(context) : null
  throwIfCanceled(signal)

  const needsNoTls = mode === 'flexible' || mode === 'off'
  if (proxyId === null || (plan.tls && !needsNoTls) || !(await readProxyLogin())) return served
  if (isProduction && served.proxied && !needsNoTls && isInUse) {
    // While the address leads past Cloudflare's proxy, visitors would have no HTTPS for minutes.
    add(`${hostname} has no certificate on Nginx Proxy Manager, and gets none while people are using it.`)
    return served
  }

  return onProxy(context, pace, async (session, { email }, patiently) => {
    const attach = (id: number, options: { forced: boolean }) =>
      patiently(() => setCertificate(session, proxyId, id, options, signal))
    if (needsNoTls) {
      // With forced HTTPS, Cloudflare would be sent on to HTTPS and ask again over HTTP, for ever.
      if (plan.certId) await attach(plan.certId, { forced: false })
      add('Cloudflare reaches Nginx Proxy Manager over HTTP: no certificate needed there.')
      return served
    }

    const host = await patiently(() => findProxyHost(session, hostname, signal))
    const refusalTime = refusedAt(host?.advanced_config)
    const isTooSoon = refusalTime !== null && Date.now() - refusalTime < NOT_AGAIN_MS[environment]
    if (isInUse && isTooSoon && !httpsOnly(hostname)) {
      const when = formatWhen(new Date(refusalTime).toISOString())
      add(
        `Let’s Encrypt refused a certificate for ${hostname} (${when}), and asking takes the address offline: add one in Nginx Proxy Manager (SSL Certificates), which the next deployment takes.`,
        'warn',
      )
      return { proxied: isProduction && served.proxied, note: 'HTTP only (no certificate)' }
    }

    activity(`Issuing a certificate for ${hostname}…`)
    add(
      `${hostname} has no certificate on Nginx Proxy Manager: issuing one with Let’s Encrypt (the record is DNS only meanwhile).`,
    )
    const { content } = (await point({ proxied: false })).record
    const isInReach = !isLocalHost(content)
    if (!isInReach) add(`Let’s Encrypt can’t visit ${content}, which is in a network of its own.`)
    const { certificate, causes } = isInReach ? await issue(context, session, host, email, pace) : UNREACHED
    if (!certificate) return withoutCertificate(context, served, causes)

    // As long as the mode isn't known, Cloudflare may come over HTTP, and forced HTTPS would send it in a circle.
    const forced = !served.proxied || (!isProduction && mode !== null)
    await attach(certificate.id, { forced })
    plan.tls = true
    plan.certId = certificate.id
    await context.savePlan()
    await hasSwitched(plan, signal)
    const how = forced ? 'HTTPS forced' : 'HTTPS not forced: Cloudflare’s proxy may reach it over HTTP'
    add(`Certificate “${certificate.name}” issued and served by the proxy host (${how}).`, 'ok')
    return served
  })
}

/** Goes on over HTTP, or throws where that can't be. `causes` say why there is no certificate. */
function withoutCertificate(
  { plan, environment, add }: StepContext,
  served: Served,
  causes: readonly string[],
): Served {
  const { hostname } = plan
  const isProduction = environment === 'production'
  if (isProduction && httpsOnly(hostname)) {
    const kind = hostname.slice(hostname.lastIndexOf('.'))
    throw new StepError(
      `Couldn’t issue a certificate for ${hostname}, and ${kind} names open only over HTTPS.`,
      causes,
      { toolId: 'nginx_proxy_manager' },
    )
  }
  for (const cause of causes) add(cause, 'dim')
  if (isProduction && served.proxied) {
    add('Going on without a certificate: Cloudflare’s proxy serves HTTPS only in Flexible mode.', 'warn')
    return { ...served, note: 'no certificate on the proxy' }
  }
  add(`Serving ${hostname} over HTTP, DNS only, until a certificate can be issued.`, 'warn')
  return { proxied: false, note: 'HTTP only (no certificate)' }
}

/** How Cloudflare's proxy reaches the server: “Flexible” and “off” mean over HTTP. Null: nobody can tell. */
async function cloudflareMode({ plan, signal, add }: StepContext): ReturnType<typeof zoneSslMode> {
  const { hostname } = plan
  const mode = (await zoneSslMode(hostname, signal)) ?? (await modeAtAddress(hostname, signal))
  throwIfCanceled(signal)
  const modeText =
    mode ?? 'unknown (the grant can’t read zone settings; treated as Full, without forced HTTPS)'
  add(`Cloudflare SSL mode for ${hostname}: ${modeText}`)
  return mode
}

/**
 * The mode, as far as the address itself shows it: the user may not have let the application read the zone's settings.
 */
async function modeAtAddress(hostname: string, signal: AbortSignal): Promise<'flexible' | null> {
  const httpOrigin = siteOrigin(hostname, { https: false })
  const result = await httpCheck(`${httpOrigin}/`, signal)
  return isCloudflareCircle(result) ? 'flexible' : null
}

interface Issued {
  certificate: FoundCertificate | null
  /** Why there is none. */
  causes: string[]
}

const UNREACHED: Issued = {
  certificate: null,
  causes: ['Let’s Encrypt can only visit names that lead to a public address.'],
}

/**
 * Asks for the certificate, and puts the proxy host in order after each try. `host` is the address's proxy host as it was before.
 */
async function issue(
  { plan, liveVersion, signal, add }: StepContext,
  session: ProxySession,
  host: ProxyHost | undefined,
  email: string,
  { secondMs = 1000 }: Pace,
): Promise<Issued> {
  const { hostname } = plan
  const isInUse = Boolean(plan.previous || liveVersion)
  const names = host?.domain_names ?? [hostname]
  // With an access list, a cancel doesn't cut the request off: the proxy would go on with it, and leave the address open to
  // everybody.
  const requestSignal = host?.access_list_id ? undefined : signal

  const findOrRequest = async () => {
    // An earlier request may have succeeded when nobody waited for its answer any more.
    const existing = await findCertificate(session, names, signal)
    if (existing) return existing

    const wasGuarded = host?.access_list_id ? await asksForPassword(plan) : null
    // When the application crashes, its next start finds this note, and knows that the address may be open to everybody.
    const hostWithNote = host && { ...host, advanced_config: withAsked(host.advanced_config) }
    if (hostWithNote?.access_list_id) await restoreProxyHost(session, hostWithNote, { isRefused: false })
    const request = requestCertificate(session, names, email, requestSignal, call => add(call, 'cmd'))
    const error = await request.then(
      () => null,
      (error: ProxyError) => error,
    )

    const isRefused = error?.network === false
    // `network`: no answer has come from Nginx Proxy Manager itself.
    if (wasGuarded && error?.network) {
      if (hostWithNote) await restoreHost(plan, session, hostWithNote, { isRefused, wasGuarded })
      add('Nginx Proxy Manager may go on with it: looking after the address’s password until then.')
      // When the request ends there, the address is open once more.
      const isOpen = async () => (await asksForPassword(plan)) === false
      await becomesSteady(isOpen, { patienceMs: UNHEARD_S * secondMs })
    }
    if (host) await restoreHost(plan, session, host, { isRefused, wasGuarded })
    return request
  }

  const attempt = () => whileAsking(hostname, findOrRequest)
  const afterError = (error: unknown, attempt: number) => {
    if (!(error instanceof ProxyError)) return null
    add(`Let’s Encrypt: ${error.message}`, 'error')
    return attempt < TRIES && !isInUse && !isLimited(error.message) ? WAIT_S * secondMs : null
  }
  try {
    return { certificate: await retry(attempt, { afterError, signal }), causes: [] }
  } catch (error) {
    throwIfCanceled(signal)
    if (!(error instanceof ProxyError)) throw error
    return { certificate: null, causes: certificateCauses(error, hostname) }
  }
}

/**
 * Brings visitors back to the product after a request for a certificate. `wasGuarded`: they were asked for a password before, and
 * have to be again.
 */
async function restoreHost(
  plan: DeployPlan,
  session: ProxySession,
  host: ProxyHost,
  { isRefused, wasGuarded }: { isRefused: boolean; wasGuarded: boolean | null },
): Promise<void> {
  const { hostname } = plan
  const write = async () => {
    await restoreProxyHost(session, host, { isRefused })
    await hasSwitched(plan)
    if (wasGuarded && (await asksForPassword(plan)) === false) throw new Error('It has no access list.')
  }
  const afterError = (_: unknown, attempt: number) => (attempt < 3 ? 1000 : null)
  await retry(write, { afterError }).catch(error => {
    if (!host.access_list_id) throw error
    throw new StepError(
      `${hostname} may be open to everybody: Nginx Proxy Manager took its access list away for a certificate.`,
      [`Open the proxy host of ${hostname} in Nginx Proxy Manager, and save it: that brings the list back.`],
      { toolId: 'nginx_proxy_manager' },
    )
  })
}
