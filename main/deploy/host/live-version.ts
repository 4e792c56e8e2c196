// What a new version finds beside it: the one that visitors see, and the ports that are taken.

import { findProxyHost, listProxyHosts, readProxyLogin, signIn } from '../../connectors'
import { LIST_PORTS, portsInUse } from '../compose/host-ports'
import { onProxy } from '../publish/proxy-session'
import { throwIfCanceled } from '../steps/errors'
import { portPair } from '../steps/names'
import type { LiveContainer, StepContext } from '../steps/records'
import { type HostContainer, isNewer } from './containers'
import { onHost } from './on-host'

/** What the start of a new version goes by. */
export interface StartContext extends StepContext {
  /**
   * The ports to which the proxy leads visitors, the one of the environment's address first. Undefined on the test environment:
   * there, `liveVersion` has to do, which is only what the service has noted.
   */
  routed?: readonly number[]
}

/** Whether visitors see this container. */
export const isLive = (
  { running, version, port }: HostContainer,
  { liveVersion, routed }: Pick<StartContext, 'liveVersion' | 'routed'>,
): boolean => running && (routed ? port !== null && routed.includes(port) : version === liveVersion)

export const isPrevious = ({ plan }: Pick<StepContext, 'plan'>, { name }: HostContainer): boolean =>
  name === plan.previous?.container

/** The container that the address leads to, as far as that can be told here. `ownContainers` are those of the environment. */
export function findLive(
  ownContainers: readonly HostContainer[],
  context: StartContext,
): LiveContainer | null {
  const { plan, liveVersion, routed } = context
  const others = ownContainers.filter(({ name, port }) => name !== plan.container && port)
  const running =
    others.find(one => isLive(one, context) && (!routed || one.port === routed[0])) ??
    // Visitors may see it under an address that the environment had before.
    others.find(one => isLive(one, context))
  // When this version is the live one itself, there is no other before it.
  const isLiveItself = ownContainers.some(one => isLive(one, context))
  const live = running ?? (isLiveItself ? undefined : findStopped())
  return live ? { container: live.name, version: live.version, port: live.port } : null

  /** The live version may have been stopped, as by somebody else's deployment. */
  function findStopped() {
    const ofLiveVersion = others.filter(({ version }) => version === liveVersion)
    if (routed) return ofLiveVersion.find(({ port }) => port !== null && routed.includes(port))
    return ofLiveVersion[0] ?? others.find(one => one.running && !isNewer(one, context))
  }
}

/** The port that the address leads to. Null: it leads nowhere, or nobody can tell. */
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

/**
 * The ports that all of the proxy's addresses lead to, the one of the environment's address first. Throws when nobody can tell:
 * then no version can be stopped for another.
 */
export const routedPorts = (context: StepContext): Promise<number[]> =>
  onProxy(context, {}, async (session, _, patiently) => {
    const { plan, signal } = context
    // `patiently` asks again when there is no answer.
    const hosts = (await patiently(() => listProxyHosts(session, signal))).filter(({ enabled }) => enabled)
    const isOwn = ({ domain_names }: (typeof hosts)[number]) => domain_names.includes(plan.hostname)
    return hosts
      .toSorted((one, other) => Number(isOwn(other)) - Number(isOwn(one)))
      .map(({ forward_port }) => forward_port)
  })

/** The host's ports that are taken by anything but the environment's own containers. */
export async function othersPorts(
  context: StepContext,
  containers: readonly HostContainer[],
): Promise<number[]> {
  const { stdout } = await onHost(context, LIST_PORTS, { echo: false })
  const ownNames = new Set(containers.filter(({ isOwn }) => isOwn).map(({ name }) => name))
  return [...portsInUse(stdout)].flatMap(([port, { container = '' }]) =>
    ownNames.has(container) ? [] : port,
  )
}

/**
 * The port for the next version. The project's two ports take turns. One that visitors may be on, or that somebody else has, is
 * passed over.
 */
export function nextPort(
  context: StartContext,
  containers: readonly HostContainer[],
  takenPorts: readonly number[],
): number {
  const { plan, project, environment } = context
  const inUse = containers.filter(one => !one.isOwn || isLive(one, context) || isNewer(one, context))
  const unavailable = new Set([plan.previous?.port, ...takenPorts, ...inUse.map(one => one.port)])
  let [port] = portPair(project.id, environment)
  while (unavailable.has(port)) port++
  return port
}
