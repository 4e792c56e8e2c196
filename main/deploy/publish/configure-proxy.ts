// The fourth step: points the address at the new version. That is the moment when visitors see it.

import { findCertificate, findProxyHost, hasExpired, type ProxyHost, upsertProxyHost } from '../../connectors'
import { OS } from '../../core/platform'
import { asksForPassword, isServed } from '../checks/served'
import { allContainers, isOvertakenIn, overtaken } from '../host/containers'
import { StepError, throwIfCanceled } from '../steps/errors'
import { shortHash } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { tail } from '../steps/text'
import type { ProxyTarget } from '../way-back/records'
import { leadsTo } from '../way-back/undo'
import { onProxy } from './proxy-session'

export const configureProxy = (context: StepContext, pace: Pace = {}): Promise<StepResult> =>
  onProxy(context, pace, async (session, _, patiently) => {
    const { plan, setup, environment, signal, add } = context
    const isProduction = environment === 'production'
    const { hostname, forwardHost, hostPort } = plan
    if (hostPort === null) {
      throw new StepError('The container’s port is unknown: run the deployment again from step 3.')
    }
    const existing = await patiently(() => findProxyHost(session, hostname, signal))
    const names = existing?.domain_names ?? [hostname]
    const certificate = await findCertificate(session, names, signal)
    const others = names.filter(name => name.toLowerCase() !== hostname)
    if (others.length) add(`${others.join(', ')} leads to the same place, and moves along.`, 'warn')
    // Without a valid certificate the address gets one, if only with the next step.
    const isBare = !existing?.certificate_id || (await hasExpired(session, existing.certificate_id, signal))
    const now = { forwardHost, forwardPort: hostPort }
    const before = existing?.enabled ? targetOf(existing) : null
    if (existing) await mustBeFree(context, existing, hostPort)
    if (existing && goesElsewhere(existing, now)) throw notFollowed(hostname)
    // A new test address may go on showing what has failed: nobody relies on it yet.
    const hasWayBack = existing ? !existing.enabled || !leadsTo(existing, now) : isProduction
    const announce = async () => hasWayBack && context.before({ kind: 'proxy', name: hostname, before, now })
    await announce()

    const target = `${forwardHost}:${hostPort}`
    const mark = shortHash([context.deployment.id, target])
    const path = `${session.base}/api/nginx/proxy-hosts`
    add(`${existing ? `PUT ${path}/${existing.id}` : `POST ${path}`} → ${target}`, 'cmd')
    const host = await patiently(async attempt => {
      // The computer may have slept meanwhile, and somebody else has the address.
      if (attempt > 1) await announce()
      // The one that wasn't answered may have been done.
      const found = attempt > 1 ? await findProxyHost(session, hostname, signal) : existing
      const known = found && isBare ? { ...found, certificate_id: 0 } : found
      // Cloudflare may come over HTTP: sent on to HTTPS, it would ask again for ever.
      const served = certificate && { ...certificate, isForced: !setup?.proxied }
      return upsertProxyHost(session, known, { hostname, ...now, mark }, served, signal)
    })
    plan.mark = mark
    plan.proxyId = host.id
    plan.certId = (isBare ? certificate?.id : host.certificate_id) ?? null
    plan.tls = plan.certId !== null
    plan.https = plan.tls || Boolean(setup?.proxied)
    await context.savePlan()
    // The answer to a new one comes before nginx has tried it.
    const { meta } = (await patiently(() => findProxyHost(session, hostname, signal))) ?? host
    if (meta?.nginx_online === false) throw notLoaded(hostname, meta.nginx_err)
    // The smoke test goes on waiting.
    if ((await isServed(plan, signal)) === false) {
      add(`Nginx Proxy Manager doesn’t lead ${hostname} to the new version yet.`, 'warn')
    }
    if (existing?.access_list_id && (await asksForPassword(plan, signal)) === false) {
      add(
        `${hostname} has an access list in Nginx Proxy Manager, and lets ${OS.thisDevice} in without a password: see there whether that’s meant.`,
        'warn',
      )
    }
    throwIfCanceled(signal)
    const detail = `${hostname} → ${target}`
    add(certificate ? `${detail} (certificate “${certificate.name}”)` : detail, 'ok')
    const value = plan.tls ? `${target} · TLS` : target
    return { detail, fact: { kind: 'proxy', value, tone: 'default' }, used: true }
  })

const targetOf = ({ forward_scheme, forward_host, forward_port }: ProxyHost): ProxyTarget => ({
  forwardHost: forward_host,
  forwardPort: forward_port,
  ...(forward_scheme === 'https' && { forwardScheme: forward_scheme }),
})

async function mustBeFree(context: StepContext, existing: ProxyHost, hostPort: number): Promise<void> {
  const { plan, project, environment, host } = context
  const { enabled, forward_host, forward_port } = existing
  const containers = await allContainers(context)
  const own = containers.filter(({ isOwn }) => isOwn)
  // A later deployment keeps the address.
  if (isOvertakenIn(own, context, forward_port, hostPort)) throw overtaken(context)
  if (environment !== 'production' || !enabled || ![plan.forwardHost, host?.host].includes(forward_host)) {
    return
  }
  const other = containers.find(one => one.running && one.port === forward_port && one.project !== project.id)
  if (!other) return
  throw new StepError(`${plan.hostname} is the address of another product: it leads to ${other.name}.`, [
    'The production address in the setup is mistyped.',
    `The other product has moved: take ${plan.hostname} from it in Nginx Proxy Manager, then retry.`,
  ])
}

/** Whether it has a place of its own for all pages: the proxy host's target is nothing to that. */
function goesElsewhere({ locations, advanced_config }: ProxyHost, { forwardHost, forwardPort }: ProxyTarget) {
  const own = locations?.find(({ path }) => path === '/')
  if (own && (own.forward_host !== forwardHost || Number(own.forward_port) !== forwardPort)) return true
  const [, written] = /^[^#\n]*\blocation\s+(?:\^~\s+)?\/\s*\{([^}]*)/m.exec(advanced_config ?? '') ?? []
  // These stand for the target.
  const follows = /\$port\b|include\s[^;]*proxy\.conf/.test(written ?? '')
  return (
    !follows &&
    /\b(?:proxy_pass|return|root|alias)\s/.test(
      written?.replaceAll(`${forwardHost}:${forwardPort}`, '') ?? '',
    )
  )
}

const notFollowed = (hostname: string) =>
  new StepError(
    `The proxy host of ${hostname} has a location “/” of its own, which leads elsewhere whatever its target is.`,
    [
      'Remove the location “/” from the proxy host in Nginx Proxy Manager (Custom Locations, or Advanced), then retry.',
    ],
    { toolId: 'nginx_proxy_manager' },
  )

/** What nginx complains about, and where. Its last line only says that it does. */
const reasonIn = (told: string): string => /\[emerg\]\s*(.+)/.exec(told)?.[1] ?? tail(told, 1)

const notLoaded = (hostname: string, reason: string | null | undefined) =>
  new StepError(
    `Nginx Proxy Manager couldn’t load the proxy host of ${hostname}${reason ? `: ${reasonIn(reason)}` : '.'}`,
    [
      'The proxy host’s own Nginx configuration has a mistake, or its certificate is gone: open it in Nginx Proxy Manager.',
    ],
    { toolId: 'nginx_proxy_manager' },
  )
