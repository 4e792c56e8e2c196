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
import { asksForPassword, isServed, settled } from '../checks/served'
import { zoneSslMode } from '../dns/records'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { DeployPlan, StepContext } from '../steps/records'
import type { Pace } from '../steps/retry'
import type { DnsRecord } from '../way-back/records'
import { UNHEARD_S, whileAsking } from './guard'
import { httpsOnly } from './https-only'
import { onProxy } from './proxy-session'

interface Served {
  /** The record leads to Cloudflare's proxy. */
  proxied: boolean
  /** What the user should know of the address, as "no certificate on the proxy". Null: all is well. */
  note: string | null
}

const TRIES = 2
const WAIT_S = 20
const HOUR_MS = 3_600_000
/** Each request takes the address offline for seconds, also one that is refused once more. */
const NOT_AGAIN_MS = { test: HOUR_MS, production: 7 * 24 * HOUR_MS }

/** `point` writes the record: Let's Encrypt finds its way only past Cloudflare's proxy. */
export async function ensureTls(
  context: StepContext,
  point: (proxied: boolean) => Promise<{ record: DnsRecord }>,
  pace: Pace,
): Promise<Served> {
  const { plan, setup, environment, liveVersion, signal, add, activity } = context
  const { hostname, proxyId } = plan
  const isProduction = environment === 'production'
  const served = { proxied: Boolean(setup?.proxied), note: null }
  const mode = served.proxied
    ? ((await zoneSslMode(hostname, signal)) ?? (await modeShown(hostname, signal)))
    : null
  throwIfCanceled(signal)
  if (served.proxied) {
    const shown =
      mode ?? 'unknown (the grant can’t read zone settings; treated as Full, without forced HTTPS)'
    add(`Cloudflare SSL mode for ${hostname}: ${shown}`)
  }
  const overHttp = mode === 'flexible' || mode === 'off'
  if (proxyId === null || (plan.tls && !overHttp) || !(await readProxyLogin())) return served
  if (isProduction && served.proxied && !overHttp && (plan.previous || liveVersion)) {
    // Past Cloudflare's proxy, visitors would have no HTTPS for minutes.
    add(`${hostname} has no certificate on Nginx Proxy Manager, and gets none while people are using it.`)
    return served
  }

  return onProxy(context, pace, async (session, { email }, patiently) => {
    const attach = (id: number, forced: boolean) =>
      patiently(() => setCertificate(session, proxyId, id, forced, signal))
    if (overHttp) {
      // Sent on to HTTPS, Cloudflare would ask again over HTTP, for ever.
      if (plan.certId) await attach(plan.certId, false)
      add('Cloudflare reaches Nginx Proxy Manager over HTTP: no certificate needed there.')
      return served
    }
    const host = await patiently(() => findProxyHost(session, hostname, signal))
    const refused = refusedAt(host?.advanced_config)
    const isInUse = Boolean(plan.previous || liveVersion)
    if (isInUse && refused && Date.now() - refused < NOT_AGAIN_MS[environment] && !httpsOnly(hostname)) {
      const when = formatWhen(new Date(refused).toISOString())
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
    const { content } = (await point(false)).record
    const isInReach = !isLocalHost(content)
    if (!isInReach) add(`Let’s Encrypt can’t visit ${content}, which is in a network of its own.`)
    const { certificate, causes } = isInReach ? await issue(context, session, host, email, pace) : UNREACHED
    if (!certificate) {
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
    // Where nobody can tell how Cloudflare comes, it may come over HTTP, and would be sent on for ever.
    const forced = !served.proxied || (!isProduction && mode !== null)
    await attach(certificate.id, forced)
    plan.tls = true
    plan.certId = certificate.id
    await context.savePlan()
    await isServed(plan, signal)
    const how = forced ? 'HTTPS forced' : 'HTTPS not forced: Cloudflare’s proxy may reach it over HTTP'
    add(`Certificate “${certificate.name}” issued and served by the proxy host (${how}).`, 'ok')
    return served
  })
}

/** What the grant doesn't tell may show at the address. */
async function modeShown(hostname: string, signal: AbortSignal): Promise<'flexible' | null> {
  const shown = await httpCheck(`${siteOrigin(false, hostname)}/`, signal)
  return isCloudflareCircle(shown) ? 'flexible' : null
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
  // Canceled, it would go on there, and leave the address open to everybody at its end.
  const patience = host?.access_list_id ? undefined : signal
  const certified = async () => {
    // An earlier request may have been answered when nobody listened any more.
    const found = await findCertificate(session, names, signal)
    if (found) return found
    const wasGuarded = host?.access_list_id ? await asksForPassword(plan) : null
    // A start after a crash finds the note, and knows that the address may be open to everybody.
    const noted = host && { ...host, advanced_config: withAsked(host.advanced_config) }
    if (noted?.access_list_id) await restoreProxyHost(session, noted, false)
    const request = requestCertificate(session, names, email, patience, call => add(call, 'cmd'))
    const error = await request.then(
      () => null,
      (error: ProxyError) => error,
    )
    const back = (as = host) =>
      as && bringBack(plan, session, as, { isRefused: error?.network === false, wasGuarded })
    if (wasGuarded && error?.network) {
      await back(noted)
      add('Nginx Proxy Manager may go on with it: looking after the address’s password until then.')
      // At its end, the address is open once more.
      const isOpen = async () => (await asksForPassword(plan)) === false
      await settled(isOpen, { patienceMs: UNHEARD_S * secondMs })
    }
    await back()
    return request
  }
  const request = () => whileAsking(hostname, certified)
  const afterError = (error: unknown, attempt: number) => {
    if (!(error instanceof ProxyError)) return null
    add(`Let’s Encrypt: ${error.message}`, 'error')
    return attempt < TRIES && !isInUse && !isLimited(error.message) ? WAIT_S * secondMs : null
  }
  try {
    return { certificate: await retry(request, { afterError, signal }), causes: [] }
  } catch (error) {
    throwIfCanceled(signal)
    if (!(error instanceof ProxyError)) throw error
    return { certificate: null, causes: certificateCauses(error, hostname) }
  }
}

/** Visitors are with the product again, and whoever had to give a password has to again. */
async function bringBack(
  plan: DeployPlan,
  session: ProxySession,
  host: ProxyHost,
  { isRefused, wasGuarded }: { isRefused: boolean; wasGuarded: boolean | null },
): Promise<void> {
  const { hostname } = plan
  const write = async () => {
    await restoreProxyHost(session, host, isRefused)
    await isServed(plan)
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
