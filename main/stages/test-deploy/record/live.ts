// Which version visitors see now. The records tell which one has passed last; what answers is what the address leads to.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { probeThroughProxy } from '../../../deploy/checks/through-proxy'
import { hostContext, listContainers } from '../../../deploy/host/containers'
import { onHost } from '../../../deploy/host/on-host'
import { probeScript } from '../../../deploy/host/until-it-answers'
import { withVercel } from '../../../deploy/vercel/client'
import { deploymentAt } from '../../../deploy/vercel/deployments'
import { passed } from '../../common/deploying/deployments'
import { looks } from '../../common/deploying/looks'
import type { Stage08Memory } from '../memory'
import { planOf } from './fold'
import { versionOf } from './versions'

type Live = NonNullable<Stage08Memory['live']>

/** For a decision that hangs on it: a busy host takes its time. */
export const PATIENT_MS = 20_000

export const { readLive, isLooking } = looks<Live, Stage08Memory>(async (record, signal) => {
  const [newest] = record.deployments
  const route = (passed(record)[0] ?? newest)?.route
  if (!newest || !record.setup?.hostname || route === 'github_actions') return null
  return route === 'vercel' ? liveOnVercel(record, signal) : liveOnHost(record, signal)
})

/** Whether there is anything to ask, and a way to it. */
export const canAskHost = async (record: Stage08Memory): Promise<boolean> =>
  passed(record)[0]?.route === 'docker' &&
  Boolean(record.host && record.setup?.hostname) &&
  (await readProxyLogin()) !== null

async function liveOnHost(record: Stage08Memory, signal: AbortSignal): Promise<Stage08Memory['live']> {
  const { host, setup } = record
  const login = await readProxyLogin()
  if (!login || !host || !setup) return null
  const context = await hostContext('test', record, signal)
  const [target, containers] = await Promise.all([
    signIn(login, signal).then(session => findProxyHost(session, setup.hostname, signal)),
    listContainers(context).catch(() => null),
  ])
  // The proxy can tell that nothing answers while the host can't be asked, or isn't there any more.
  if (target?.enabled && !containers) {
    const proxy = new URL(login.url).hostname
    const tls = Boolean(target.certificate_id)
    const { kind } = await probeThroughProxy(proxy, setup.hostname, { tls, signal })
    return kind === 'blocked' && !signal.aborted ? { version: null } : null
  }
  // A name that no deployment has published yet leads nowhere.
  const there =
    target?.enabled && containers?.find(({ running, port }) => running && port === target.forward_port)
  if (!there) return { version: null }
  // A container can run on while the product in it has gone, or crashes again and again.
  const probed = await onHost(context, probeScript(target.forward_port), { echo: false })
  return { version: /^0+$/.test(probed.stdout.trim()) ? null : there.version }
}

async function liveOnVercel(record: Stage08Memory, signal: AbortSignal): Promise<Stage08Memory['live']> {
  const { setup } = record
  const plan = planOf(record)
  const teamId = plan?.vercel?.teamId ?? setup?.vercel?.team ?? null
  const found = await withVercel(teamId, vercel => deploymentAt(vercel, setup?.hostname ?? ''), signal)
  if (!found) return { version: null }
  const known = record.deployments.find(({ id }) => id === found.madeFor)
  if (known) return { version: versionOf(record, known) }
  // A way back leads to one that may have been made long ago.
  return plan?.vercel?.deploymentId === found.id ? { version: plan.version } : null
}
