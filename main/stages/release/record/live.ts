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

async function liveOnHost(
  record: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Stage10Memory['live']> {
  const login = await readProxyLogin()
  if (!login || !record.host) return null
  const context = await contextFor(record, signal)
  const [target, containers] = await Promise.all([
    signIn(login, signal).then(async session => {
      const host = await findProxyHost(session, hostname, signal)
      if (host) void guardAddress(session, host).catch(() => {})
      return host
    }),
    listContainers(context),
  ])
  const running = containers.filter(one => one.running).map(({ name }) => name)
  const nothing = { version: null, container: null, running }
  if (!target?.enabled) return nothing
  const { forward_host: at, forward_port: port } = target
  const plans = record.deployments.flatMap(({ id }) => record.entries[id]?.plan ?? [])
  const label = hostLabel(record.host)
  const names = plans.filter(({ host }) => host === label).map(({ forwardHost }) => forwardHost)
  const there =
    [record.host.host, record.testSetup?.forwardHost, ...names].includes(at) &&
    containers.find(one => one.running && one.port === port)
  if (there) {
    const trouble = await troubleOf(context, there.name).catch(() => undefined)
    return { version: there.version, container: there.name, trouble, runningContainers: running }
  }
  // The host may have been changed since, and the one before goes on answering.
  const probe = await probeThroughProxy(new URL(login.url).hostname, hostname, {
    tls: Boolean(target.certificate_id),
    signal,
  })
  // A site slower than a screen's patience isn't gone. One that a release has waited for in vain is: its host may never come back.
  if (signal.aborted) return null
  if (probe.kind !== 'reached') return nothing
  const plan = plans.find(({ forwardHost, hostPort }) => forwardHost === at && hostPort === port)
  return {
    version: plan?.version ?? null,
    container: null,
    otherAddress: `${at}:${port}`,
    runningContainers: running,
  }
}

async function liveOnVercel(
  record: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Stage10Memory['live']> {
  const plans = record.deployments.flatMap(({ id }) => record.entries[id]?.plan.vercel ?? [])
  const teamId = plans[0]?.teamId ?? record.testSetup?.vercel?.team ?? null
  const found = await withVercel(teamId, vercel => deploymentAt(vercel, hostname), signal)
  if (!found) return { version: null, container: null }
  const deployment = record.deployments.find(
    ({ id }) => record.entries[id]?.plan.vercel?.deploymentId === found.id,
  )
  // One that nobody here has made: the records have to do.
  return deployment ? { version: versionOf(record, deployment), container: null } : null
}
