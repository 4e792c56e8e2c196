// Finds out which version visitors of the test address see now. That needn't be the one that was deployed last: its container may
// have stopped, or somebody has pointed the address elsewhere.

import { findProxyHost, readProxyLogin, signIn } from '../../../connectors'
import { probeThroughProxy } from '../../../deploy/checks/through-proxy'
import { hostContext, listContainers } from '../../../deploy/host/containers'
import { onHost } from '../../../deploy/host/on-host'
import { probeScript } from '../../../deploy/host/until-it-answers'
import { withVercel } from '../../../deploy/vercel/client'
import { deploymentAt } from '../../../deploy/vercel/deployments'
import { succeededDeployments } from '../../common/deploying/deployments'
import { liveLooks } from '../../common/deploying/looks'
import type { Stage08Memory } from '../memory'
import { planOf } from './fold'
import { versionOf } from './versions'

/** `version` is null when nothing answers at the address. Functions that answer null itself couldn't find out. */
type Live = NonNullable<Stage08Memory['live']>

/** Time limit where a decision depends on the answer: a busy host may be slow. */
export const PATIENT_MS = 20_000

export const { readLive, isLooking } = liveLooks<Live, Stage08Memory>(async (record, signal) => {
  const [newest] = record.deployments
  const route = (succeededDeployments(record)[0] ?? newest)?.route
  if (!newest || !record.setup?.hostname || route === 'github_actions') return null
  return route === 'vercel' ? liveOnVercel(record, signal) : liveOnHost(record, signal)
})

/** Whether something was deployed to the test host, and this computer can ask for it. */
export const canAskHost = async (record: Stage08Memory): Promise<boolean> =>
  succeededDeployments(record)[0]?.route === 'docker' &&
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

  // The host doesn't answer. The proxy can still tell that nothing answers behind it.
  if (target?.enabled && !containers) {
    const proxy = new URL(login.url).hostname
    const tls = Boolean(target.certificate_id)
    const { kind } = await probeThroughProxy(proxy, setup.hostname, { tls, signal })
    return kind === 'blocked' && !signal.aborted ? { version: null } : null
  }

  const container =
    target?.enabled && containers?.find(({ running, port }) => running && port === target.forward_port)
  if (!container) return { version: null }

  // A container can run on while the product in it is gone, or crashes again and again. curl prints 000 when nothing answers.
  const probed = await onHost(context, probeScript(target.forward_port), { echo: false })
  const isSilent = /^0+$/.test(probed.stdout.trim())
  return { version: isSilent ? null : container.version }
}

async function liveOnVercel(record: Stage08Memory, signal: AbortSignal): Promise<Stage08Memory['live']> {
  const { setup } = record
  const plan = planOf(record)
  const teamId = plan?.vercel?.teamId ?? setup?.vercel?.team ?? null
  const answering = await withVercel(teamId, vercel => deploymentAt(vercel, setup?.hostname ?? ''), signal)
  if (!answering) return { version: null }
  const knownDeployment = record.deployments.find(({ id }) => id === answering.madeFor)
  if (knownDeployment) return { version: versionOf(record, knownDeployment) }
  // After a rollback, the address leads to a deployment that Vercel made long ago. The plan names it.
  return plan?.vercel?.deploymentId === answering.id ? { version: plan.version } : null
}
