// What a new version finds beside it: the one that visitors see, and the ports that are taken.

import { findProxyHost, listProxyHosts, readProxyLogin, signIn } from '../../connectors'
import { LIST_PORTS, portsInUse } from '../compose/host-ports'
import { onProxy } from '../publish/proxy-session'
import { throwIfCanceled } from '../steps/errors'
import { portPair } from '../steps/names'
import type { LiveContainer, StepContext } from '../steps/records'
import { type HostContainer, isNewer } from './containers'
import { onHost } from './on-host'

export interface Starting extends StepContext {
  /**
   * The ports that the proxy leads to, the address's own first: what production shows isn't guessed from records. Undefined: the
   * service's word has to do.
   */
  routed?: readonly number[]
}

export const isLive = (
  { running, version, port }: HostContainer,
  { liveVersion, routed }: Pick<Starting, 'liveVersion' | 'routed'>,
): boolean => running && (routed ? port !== null && routed.includes(port) : version === liveVersion)

export const isPrevious = ({ plan }: Pick<StepContext, 'plan'>, { name }: HostContainer): boolean =>
  name === plan.previous?.container

/** The container that the address leads to, as far as that can be told here. */
export function findLive(own: readonly HostContainer[], context: Starting): LiveContainer | null {
  const { plan, liveVersion, routed } = context
  const others = own.filter(({ name, port }) => name !== plan.container && port)
  const found =
    others.find(one => isLive(one, context) && (!routed || one.port === routed[0])) ??
    // Under an address that it had before.
    others.find(one => isLive(one, context))
  // When this version is the live one, it has no other before it.
  const live = found ?? (own.some(one => isLive(one, context)) ? undefined : stopped())
  return live ? { container: live.name, version: live.version, port: live.port } : null

  /** Somebody else's deployment may have done it. */
  function stopped() {
    const known = others.filter(({ version }) => version === liveVersion)
    if (routed) return known.find(({ port }) => port !== null && routed.includes(port))
    return known[0] ?? others.find(one => one.running && !isNewer(one, context))
  }
}

/** Where the address leads. Null: nowhere, or nobody can tell. */
export async function routedPort({ plan, signal }: StepContext): Promise<number | null> {
  try {
    const login = await readProxyLogin()
    if (!login) return null
    const host = await findProxyHost(await signIn(login, signal), plan.hostname, signal)
    return host?.enabled ? host.forward_port : null
  } catch {
    throwIfCanceled(signal)
    return null
  }
}

/** Where all of the proxy's addresses lead. Throws when nobody can tell: then no version can be stopped for another. */
export const routedPorts = (context: StepContext): Promise<number[]> =>
  onProxy(context, {}, async (session, _, patiently) => {
    const { plan, signal } = context
    const hosts = (await patiently(() => listProxyHosts(session, signal))).filter(({ enabled }) => enabled)
    const isOwn = ({ domain_names }: (typeof hosts)[number]) => domain_names.includes(plan.hostname)
    return hosts
      .toSorted((one, other) => Number(isOwn(other)) - Number(isOwn(one)))
      .map(({ forward_port }) => forward_port)
  })

/** Those on which anything listens that isn't the environment's own. */
export async function othersPorts(
  context: StepContext,
  containers: readonly HostContainer[],
): Promise<number[]> {
  const { stdout } = await onHost(context, LIST_PORTS, { echo: false })
  const isOwn = (container?: string) => containers.some(({ own, name }) => own && name === container)
  return [...portsInUse(stdout)].flatMap(([port, { container }]) => (isOwn(container) ? [] : port))
}

/** The project's two ports take turns. One that visitors may be on, or that somebody else has, is passed over. */
export function nextPort(
  context: Starting,
  containers: readonly HostContainer[],
  others: readonly number[],
): number {
  const { plan, project, environment } = context
  const inUse = containers.filter(one => !one.own || isLive(one, context) || isNewer(one, context))
  const taken = new Set([plan.previous?.port, ...others, ...inUse.map(one => one.port)])
  let [port] = portPair(project.id, environment)
  while (taken.has(port)) port++
  return port
}
