// Which version visitors see now. The records tell which one has passed last; what answers is what the address leads to.

import { findProxyHost, hostLabel, readProxyLogin, signIn } from '../../../connectors'
import { within } from '../../../core/time-limit'
import { probeThroughProxy } from '../../../deploy/checks/through-proxy'
import { type HostContext, hostContext, listContainers } from '../../../deploy/host/containers'
import { guard } from '../../../deploy/publish/guard'
import { withVercel } from '../../../deploy/vercel/client'
import { deploymentAt } from '../../../deploy/vercel/deployments'
import { passed } from '../../common/deploying/deployments'
import { looks } from '../../common/deploying/looks'
import type { Live, Stage10Memory } from '../memory'
import { troubleOf } from './on-host/health'
import { versionOf } from './versions'

/** For a release, whose checks hang on it: a busy host takes its time, and is no empty one. */
const PATIENT_MS = 45_000

/** Time limit for looking at production in the background, where no user waits. */
export const UNHURRIED_MS = 15_000

/** Also on a computer where production isn't set up. */
export const hostnameOf = ({ config, deployments, entries }: Stage10Memory): string | null =>
  config?.hostname ?? deployments.map(({ id }) => entries[id]?.plan.hostname).find(Boolean) ?? null

/** Where visitors have the live version, also while the setup already names another address for the next one. */
export const addressNow = (r: Stage10Memory): string | null =>
  passed(r)
    .map(({ id }) => r.entries[id]?.config.hostname)
    .find(Boolean) ?? hostnameOf(r)

const { readLive, isLooking, underWay } = looks<Live, Stage10Memory>(async (r, signal) => {
  const route = (passed(r)[0] ?? r.deployments[0])?.route
  const hostname = addressNow(r)
  if (!route || !hostname || route === 'github_actions') return null
  return route === 'vercel' ? liveOnVercel(r, hostname, signal) : liveOnHost(r, hostname, signal)
})

export { isLooking, readLive }

/** The same for whoever wants to know what is true now: the record has it too. Somebody may be looking already. */
export async function liveNow(r: Stage10Memory): Promise<Live | null> {
  const live = (await underWay(r)) ?? (await readLive(r, PATIENT_MS)) ?? r.live
  r.live = live
  return live
}

/** Whether there is anything to ask, and a way to it. */
export const canAskHost = async (r: Stage10Memory): Promise<boolean> =>
  passed(r)[0]?.route === 'docker' && r.host !== null && (await readProxyLogin()) !== null

export const contextFor = (r: Stage10Memory, signal = within(PATIENT_MS)): Promise<HostContext> =>
  hostContext('production', r, signal)

async function liveOnHost(
  r: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Stage10Memory['live']> {
  const login = await readProxyLogin()
  if (!login || !r.host) return null
  const context = await contextFor(r, signal)
  const [target, containers] = await Promise.all([
    signIn(login, signal).then(async session => {
      const host = await findProxyHost(session, hostname, signal)
      if (host) void guard(session, host).catch(() => {})
      return host
    }),
    listContainers(context),
  ])
  const running = containers.filter(one => one.running).map(({ name }) => name)
  const nothing = { version: null, container: null, running }
  if (!target?.enabled) return nothing
  const { forward_host: at, forward_port: port } = target
  const plans = r.deployments.flatMap(({ id }) => r.entries[id]?.plan ?? [])
  const label = hostLabel(r.host)
  const names = plans.filter(({ host }) => host === label).map(({ forwardHost }) => forwardHost)
  const there =
    [r.host.host, r.testSetup?.forwardHost, ...names].includes(at) &&
    containers.find(one => one.running && one.port === port)
  if (there) {
    const trouble = await troubleOf(context, there.name).catch(() => undefined)
    return { version: there.version, container: there.name, trouble, running }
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
  return { version: plan?.version ?? null, container: null, at: `${at}:${port}`, running }
}

async function liveOnVercel(
  r: Stage10Memory,
  hostname: string,
  signal: AbortSignal,
): Promise<Stage10Memory['live']> {
  const plans = r.deployments.flatMap(({ id }) => r.entries[id]?.plan.vercel ?? [])
  const teamId = plans[0]?.teamId ?? r.testSetup?.vercel?.team ?? null
  const found = await withVercel(teamId, vercel => deploymentAt(vercel, hostname), signal)
  if (!found) return { version: null, container: null }
  const known = r.deployments.find(({ id }) => r.entries[id]?.plan.vercel?.deploymentId === found.id)
  // One that nobody here has made: the records have to do.
  return known ? { version: versionOf(r, known), container: null } : null
}
