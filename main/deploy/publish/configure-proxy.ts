// The fourth step: points the address at the new version. That is the moment when visitors see it.

import { findCertificate, findProxyHost, hasExpired, type ProxyHost, upsertProxyHost } from '../../connectors'
import { OS } from '../../core/platform'
import { asksForPassword, hasSwitched } from '../checks/served'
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
  onProxy(context, pace, async (session, _login, patiently) => {
    const { plan, setup, environment, signal, add } = context
    const isProduction = environment === 'production'
    const { hostname, forwardHost, hostPort } = plan
    if (hostPort === null) {
      throw new StepError('The container’s port is unknown: run the deployment again from step 3.')
    }

    const existing = await patiently(() => findProxyHost(session, hostname, signal))
    const names = existing?.domain_names ?? [hostname]
    const certificate = await findCertificate(session, names, signal)
    const otherNames = names.filter(name => name.toLowerCase() !== hostname)
    if (otherNames.length) add(`${otherNames.join(', ')} leads to the same place, and moves along.`, 'warn')
    // An address without a valid certificate gets another one: here, if there is a fitting one, or with the next step.
    const lacksCertificate =
      !existing?.certificate_id || (await hasExpired(session, existing.certificate_id, signal))
    const newTarget = { forwardHost, forwardPort: hostPort }
    const oldTarget = existing?.enabled ? targetOf(existing) : null
    if (existing) await mustBeFree(context, existing, hostPort)
    if (existing && ignoresTarget(existing, newTarget)) throw notFollowed(hostname)

    // A new test address has no way back: it may go on showing what has failed, since nobody relies on it yet.
    const hasWayBack = existing ? !existing.enabled || !leadsTo(existing, newTarget) : isProduction
    const noteChange = async () => {
      if (!hasWayBack) return
      await context.before({ kind: 'proxy', name: hostname, before: oldTarget, now: newTarget })
    }
    await noteChange()

    const target = `${forwardHost}:${hostPort}`
    // The proxy itself will answer with this mark, which tells that it leads to this version and no earlier one.
    const mark = shortHash([context.deployment.id, target])
    const path = `${session.base}/api/nginx/proxy-hosts`
    add(`${existing ? `PUT ${path}/${existing.id}` : `POST ${path}`} → ${target}`, 'cmd')
    const host = await patiently(async attempt => {
      // The computer may have slept between two tries, and somebody else may have the address by now.
      if (attempt > 1) await noteChange()
      // The try that got no answer may have made the proxy host all the same.
      const current = attempt > 1 ? await findProxyHost(session, hostname, signal) : existing
      const currentHost = current && lacksCertificate ? { ...current, certificate_id: 0 } : current
      // HTTPS isn't forced on Cloudflare: it may come over HTTP, and would be sent on to HTTPS for ever.
      const certificateToUse = certificate && { ...certificate, isForced: !setup?.proxied }
      return upsertProxyHost(session, currentHost, { hostname, ...newTarget, mark }, certificateToUse, signal)
    })

    plan.mark = mark
    plan.proxyId = host.id
    plan.certId = (lacksCertificate ? certificate?.id : host.certificate_id) ?? null
    plan.tls = plan.certId !== null
    plan.https = plan.tls || Boolean(setup?.proxied)
    await context.savePlan()

    // The answer to a new proxy host comes before nginx has tried it, so it is asked for once more.
    const { meta } = (await patiently(() => findProxyHost(session, hostname, signal))) ?? host
    if (meta?.nginx_online === false) throw notLoaded(hostname, meta.nginx_err)
    // That is no failure yet: the smoke test goes on waiting.
    if ((await hasSwitched(plan, signal)) === false) {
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
    // `used`: the proxy manager has answered, which counts as a sign that the tool works.
    return { detail, fact: { kind: 'proxy', value, tone: 'default' }, used: true }
  })

const targetOf = ({ forward_scheme, forward_host, forward_port }: ProxyHost): ProxyTarget => ({
  forwardHost: forward_host,
  forwardPort: forward_port,
  ...(forward_scheme === 'https' && { forwardScheme: forward_scheme }),
})

/** Throws when the address belongs to a later deployment, or to another product. */
async function mustBeFree(context: StepContext, existing: ProxyHost, hostPort: number): Promise<void> {
  const { plan, project, environment, host } = context
  const { enabled, forward_host, forward_port } = existing
  const containers = await allContainers(context)
  const ownContainers = containers.filter(({ isOwn }) => isOwn)
  if (isOvertakenIn(ownContainers, context, forward_port, hostPort)) throw overtaken(context)

  const leadsToThisHost = [plan.forwardHost, host?.host].includes(forward_host)
  if (environment !== 'production' || !enabled || !leadsToThisHost) return
  const occupant = containers.find(
    one => one.running && one.port === forward_port && one.project !== project.id,
  )
  if (!occupant) return
  throw new StepError(`${plan.hostname} is the address of another product: it leads to ${occupant.name}.`, [
    'The production address in the setup is mistyped.',
    `The other product has moved: take ${plan.hostname} from it in Nginx Proxy Manager, then retry.`,
  ])
}

/**
 * Whether the user has given the proxy host a location "/" of its own, in the form or in nginx's language, that leads elsewhere.
 * All pages are below it, and so the proxy host's target would count for none.
 */
function ignoresTarget(
  { locations, advanced_config }: ProxyHost,
  { forwardHost, forwardPort }: ProxyTarget,
): boolean {
  const root = locations?.find(({ path }) => path === '/')
  if (root && (root.forward_host !== forwardHost || Number(root.forward_port) !== forwardPort)) return true

  const [, rootSettings = ''] =
    /^[^#\n]*\blocation\s+(?:\^~\s+)?\/\s*\{([^}]*)/m.exec(advanced_config ?? '') ?? []
  const usesTarget = /\$port\b|include\s[^;]*proxy\.conf/.test(rootSettings)
  const withoutTarget = rootSettings.replaceAll(`${forwardHost}:${forwardPort}`, '')
  return !usesTarget && /\b(?:proxy_pass|return|root|alias)\s/.test(withoutTarget)
}

const notFollowed = (hostname: string) =>
  new StepError(
    `The proxy host of ${hostname} has a location “/” of its own, which leads elsewhere whatever its target is.`,
    [
      'Remove the location “/” from the proxy host in Nginx Proxy Manager (Custom Locations, or Advanced), then retry.',
    ],
    { toolId: 'nginx_proxy_manager' },
  )

/** What nginx complains about, and where. The last line of its output only says that it does. */
const reasonIn = (output: string): string => /\[emerg\]\s*(.+)/.exec(output)?.[1] ?? tail(output, 1)

/** `output` is nginx's, if there is any. */
function notLoaded(hostname: string, output: string | null | undefined): StepError {
  const reason = output ? `: ${reasonIn(output)}` : '.'
  return new StepError(
    `Nginx Proxy Manager couldn’t load the proxy host of ${hostname}${reason}`,
    [
      'The proxy host’s own Nginx configuration has a mistake, or its certificate is gone: open it in Nginx Proxy Manager.',
    ],
    { toolId: 'nginx_proxy_manager' },
  )
}
