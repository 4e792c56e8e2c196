// What a test environment is left with after a deployment that has passed: the new version, and the one before it,
// stopped, to go back to.

import {
  disableProxyHost,
  isMarked,
  listProxyHosts,
  type ProxyHost,
  type ProxySession,
  readProxyLogin,
  signIn,
} from '../../connectors'
import { shellQuoted } from '../../core/process'
import {
  allContainers,
  type HostContainer,
  isNewer,
  isOvertakenIn,
  removeContainer,
} from '../host/containers'
import { onHost } from '../host/on-host'
import { keepPassed } from '../host/passed'
import { keepStack } from '../host/stack'
import type { CleanedUp } from '../records'
import { getEnvironment } from '../service'
import type { StepContext } from '../steps/records'
import { leadsTo } from '../way-back/undo'

/** Never throws: whatever is left is found again the next time. */
export async function cleanUp(given: StepContext): Promise<CleanedUp> {
  const done: CleanedUp = { stopped: [], removed: [], closed: [] }
  const context = { ...given, add: () => {} }
  const { plan } = context
  try {
    await keepPassed(context)
    const all = await allContainers(context)
    const containers = all.filter(({ isOwn }) => isOwn)
    const login = await readProxyLogin()
    if (!login) return done
    const session = await signIn(login, context.signal)
    const hosts = await listProxyHosts(session, context.signal)
    if (!isStillLive(context, containers, hosts)) return done
    if (plan.compose) done.removed.push(...(await keepStack(context, plan.compose)))
    const others = containers.filter(one => one.name !== plan.container && !isNewer(one, context))
    for (const other of others) {
      const { name, running } = other
      if (name !== plan.previous?.container) {
        await removeContainer(context, other)
        done.removed.push(name)
      } else if (running) {
        const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`)
        if (code === 0) done.stopped.push(name)
      }
    }
    done.closed.push(...(await closeFormer(context, all, session, hosts)))
  } catch {
    // As said above.
  }
  return done
}

/** Somebody may have deployed meanwhile, or pointed the address back by hand. */
function isStillLive(
  context: StepContext,
  containers: readonly HostContainer[],
  hosts: readonly ProxyHost[],
): boolean {
  const { hostname, forwardHost, hostPort } = context.plan
  if (hostPort === null || isOvertakenIn(containers, context, hostPort)) return false
  const host = hosts.find(({ domain_names }) => domain_names.some(name => name.toLowerCase() === hostname))
  return host !== undefined && leadsTo(host, { forwardHost, forwardPort: hostPort })
}

/**
 * An address that was changed would go on showing whatever gets its port next, and no other product could take it. What a person has
 * pointed to the environment stays.
 */
async function closeFormer(
  { plan, project, environment, host, signal }: StepContext,
  all: readonly HostContainer[],
  session: ProxySession,
  hosts: readonly ProxyHost[],
): Promise<string[]> {
  const recorded = await getEnvironment(project.id, environment)
  const url = recorded.ok && recorded.data.url
  const last = url && URL.canParse(url) ? new URL(url).hostname : null
  // What has stopped has no port any more: production, or another product, may have been given it since.
  const given = new Set(all.flatMap(({ isOwn, port }) => (isOwn ? [] : port)))
  const ports = all.flatMap(({ isOwn, running, port }) =>
    isOwn && (running || !given.has(port)) ? port : [],
  )
  const closed: string[] = []
  for (const { id, enabled, domain_names, advanced_config, forward_host, forward_port } of hosts) {
    const [name = '', ...others] = domain_names.map(name => name.toLowerCase())
    const isOurs = name === last || isMarked(advanced_config)
    const leadsHere = [plan.forwardHost, host?.host].includes(forward_host) && ports.includes(forward_port)
    if (!enabled || others.length || name === plan.hostname || !isOurs || !leadsHere) continue
    await disableProxyHost(session, id, signal)
    closed.push(name)
  }
  return closed
}
