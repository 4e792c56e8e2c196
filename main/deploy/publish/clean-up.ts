// Tidies a test environment up after a deployment that has passed. What stays is the new version, and the one before it, stopped,
// to go back to.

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

/** Never throws: whatever couldn't be tidied up is found again the next time. */
export async function cleanUp(stepContext: StepContext): Promise<CleanedUp> {
  const cleanedUp: CleanedUp = { stopped: [], removed: [], closed: [] }
  const context = { ...stepContext, add: () => {} }
  const { plan } = context
  try {
    // Production gets the images that have passed here, so they must outlive this version's container.
    await keepPassed(context)
    const allOnHost = await allContainers(context)
    const ownContainers = allOnHost.filter(({ isOwn }) => isOwn)
    const login = await readProxyLogin()
    if (!login) return cleanedUp
    const session = await signIn(login, context.signal)
    const hosts = await listProxyHosts(session, context.signal)
    if (!isStillLive(context, ownContainers, hosts)) return cleanedUp

    // Databases and other services that the versions share stay as they are now. Those that nobody needs any more are removed.
    if (plan.compose) cleanedUp.removed.push(...(await keepStack(context, plan.compose)))
    const others = ownContainers.filter(one => one.name !== plan.container && !isNewer(one, context))
    for (const other of others) {
      const { name, running } = other
      if (name !== plan.previous?.container) {
        await removeContainer(context, other)
        cleanedUp.removed.push(name)
      } else if (running) {
        const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`)
        if (code === 0) cleanedUp.stopped.push(name)
      }
    }
    cleanedUp.closed.push(...(await closeFormerAddresses(context, allOnHost, session, hosts)))
  } catch {
    // The deployment itself has passed, so nobody is told.
  }
  return cleanedUp
}

/** Whether visitors still see this version: somebody may have deployed meanwhile, or pointed the address back by hand. */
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
 * Disables the addresses that the environment had before its present one: they would go on showing whatever gets their port next,
 * and no other product could take them. An address that a person has pointed to the environment stays. Answers the disabled ones.
 */
async function closeFormerAddresses(
  { plan, project, environment, host, signal }: StepContext,
  allOnHost: readonly HostContainer[],
  session: ProxySession,
  hosts: readonly ProxyHost[],
): Promise<string[]> {
  const recorded = await getEnvironment(project.id, environment)
  const url = recorded.ok && recorded.data.url
  const recordedName = url && URL.canParse(url) ? new URL(url).hostname : null
  // A container that has stopped has no port any more: production, or another product, may have been given it since.
  const othersPorts = new Set(allOnHost.flatMap(({ isOwn, port }) => (isOwn ? [] : port)))
  const ownPorts = allOnHost.flatMap(({ isOwn, running, port }) =>
    isOwn && (running || !othersPorts.has(port)) ? port : [],
  )

  const closed: string[] = []
  for (const { id, enabled, domain_names, advanced_config, forward_host, forward_port } of hosts) {
    const [name = '', ...moreNames] = domain_names.map(name => name.toLowerCase())
    if (!enabled || moreNames.length || name === plan.hostname) continue
    const isOurs = name === recordedName || isMarked(advanced_config)
    const leadsHere = [plan.forwardHost, host?.host].includes(forward_host) && ownPorts.includes(forward_port)
    if (!isOurs || !leadsHere) continue
    await disableProxyHost(session, id, signal)
    closed.push(name)
  }
  return closed
}
