// Finds out which version visitors see now. The records only say which one was released last. So the proxy or the hosting service is asked
// where the address leads.

import { findProxyHost, hostLabel, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { probeThroughProxy } from '../../../deploy/checks/through-proxy'
import { type HostContext, hostContext, listContainers } from '../../../deploy/host/containers'
import { guardAddress } from '../../../deploy/publish/guard'
import { withVercel } from '../../../deploy/vercel/client'
import { deploymentAt } from '../../../deploy/vercel/deployments'
import { succeededDeployments } from '../../common/deploying/deployments'
import { liveLooks } from '../../common/deploying/looks'
import type { Live, Stage10Memory } from '../memory'
import { troubleOf } from './on-host/health'
import { versionOf } from './versions'

/** Time limit before a release. A busy host takes long to answer, and must not be taken for an empty one. */
const PATIENT_MS = 45_000

/** Time limit for looking at production in the background, where no user waits. */
export const UNHURRIED_MS = 15_000

/** The address that production is to have. On a computer without a setup of production, earlier releases tell it. */
export const hostnameOf = ({ config, deployments, entries }: Stage10Memory): string | null =>
  config?.hostname ?? deployments.map(({ id }) => entries[id]?.plan.hostname).find(Boolean) ?? null

/** The address at which visitors see the live version. The setup may already name another one for the next release. */
export const addressNow = (record: Stage10Memory): string | null =>
  succeededDeployments(record)
    .map(({ id }) => record.entries[id]?.config.hostname)
    .find(Boolean) ?? hostnameOf(record)

const { readLive, isLooking, underWay } = liveLooks<Live, Stage10Memory>(async (record, signal) => {
  const route = (succeededDeployments(record)[0] ?? record.deployments[0])?.route
  const hostname = addressNow(record)
  if (!route || !hostname || route === 'github_actions') return null
  return route === 'vercel' ? liveOnVercel(record, hostname, signal) : liveOnHost(record, hostname, signal)
})

export { isLooking, readLive }

/** Finds out what is live and notes it in the record. If somebody is asking already, their answer counts. */
export async function liveNow(record: Stage10Memory): Promise<Live | null> {
  const live = (await underWay(record)) ?? (await readLive(record, PATIENT_MS)) ?? record.live
  record.live = live
  return live
}

/** Whether something was released on a host, and this computer can ask it. */
export const canAskHost = async (record: Stage10Memory): Promise<boolean> =>
  succeededDeployments(record)[0]?.route === 'docker' &&
  record.host !== null &&
  (await readProxyLogin()) !== null

export const contextFor = (record: Stage10Memory, signal = within(PATIENT_MS)): Promise<HostContext> =>
  hostContext('production', record, signal)

/** Null: it couldn't be found out. */
async function liveOnHost(
  record: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Live | null> {
  const login = await readProxyLogin()
  if (!login || !record.host) return null
  const context = await contextFor(record, signal)
  const [target, containers] = await Promise.all([
    signIn(login, signal).then(async session => {
      const host = await findProxyHost(session, hostname, signal)
      // Somebody may have asked for a certificate and never put the address's access list back.
      if (host) void guardAddress(session, host).catch(() => {})
      return host
    }),
    listContainers(context),
  ])
  const runningContainers = containers.filter(one => one.running).map(({ name }) => name)
  const nothingLive: Live = { version: null, container: null, runningContainers }
  if (!target?.enabled) return nothingLive

  // The proxy may know the host by any of these names.
  const { forward_host: targetHost, forward_port: targetPort } = target
  const plans = record.deployments.flatMap(({ id }) => record.entries[id]?.plan ?? [])
  const label = hostLabel(record.host)
  const earlierNames = plans.filter(({ host }) => host === label).map(({ forwardHost }) => forwardHost)
  const hostNames = [record.host.host, record.testSetup?.forwardHost, ...earlierNames]
  const container = hostNames.includes(targetHost)
    ? containers.find(one => one.running && one.port === targetPort)
    : undefined
  if (container) {
    const trouble = await troubleOf(context, container.name).catch(() => undefined)
    return { version: container.version, container: container.name, trouble, runningContainers }
  }

  // The user may have chosen another host since, and the version on the earlier one goes on answering.
  const probe = await probeThroughProxy(new URL(login.url).hostname, hostname, {
    tls: Boolean(target.certificate_id),
    signal,
  })
  // In the background there is little time, so a slow site isn't taken for one that is gone. A release waits long enough: then it is.
  if (signal.aborted) return null
  if (probe.kind !== 'reached') return nothingLive
  const plan = plans.find(
    ({ forwardHost, hostPort }) => forwardHost === targetHost && hostPort === targetPort,
  )
  return {
    version: plan?.version ?? null,
    container: null,
    otherAddress: `${targetHost}:${targetPort}`,
    runningContainers,
  }
}

/** Null: the address shows a deployment that no known release has made. Then the records have to do. */
async function liveOnVercel(
  record: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Live | null> {
  const plans = record.deployments.flatMap(({ id }) => record.entries[id]?.plan.vercel ?? [])
  const teamId = plans[0]?.teamId ?? record.testSetup?.vercel?.team ?? null
  const shownDeployment = await withVercel(teamId, vercel => deploymentAt(vercel, hostname), signal)
  if (!shownDeployment) return { version: null, container: null }
  const release = record.deployments.find(
    ({ id }) => record.entries[id]?.plan.vercel?.deploymentId === shownDeployment.id,
  )
  return release ? { version: versionOf(record, release), container: null } : null
}
