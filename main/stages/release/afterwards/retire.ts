// Stops a version that has gone out of production, once it is certain that nobody is led there any more.

import { hostLabel, listProxyHosts, readProxyLogin, readTestHost, signIn } from '../../../connectors'
import { getShellEnv, shellQuoted } from '../../../core/process'
import { listContainers } from '../../../deploy/host/containers'
import { onHost } from '../../../deploy/host/on-host'
import { listDeployments } from '../../../deploy/service'
import type { ContainerStop } from './stops'

/** Whether there is nothing left to do. Whatever doesn't answer keeps the version running. */
export async function retire({ projectId, container }: ContainerStop): Promise<boolean> {
  const newest = await listDeployments(projectId, 'production', 1)
  const isDeleted = !newest.ok && newest.error.code === 'not_found'
  // A way back may be starting it just now.
  if (!isDeleted && (!newest.ok || newest.data[0]?.result === 'in_progress')) return false
  const [host, login] = await Promise.all([readTestHost(), readProxyLogin()])
  if (!host || !login) return false
  const context = {
    ...{ project: { id: projectId }, environment: 'production' as const, host, env: await getShellEnv() },
    ...{ signal: new AbortController().signal, add: () => {}, plan: { host: hostLabel(host) } },
  }
  const there = (await listContainers(context)).find(({ name }) => name === container)
  if (!there?.running) return true
  const hosts = await listProxyHosts(await signIn(login))
  if (hosts.some(({ enabled, forward_port }) => enabled && forward_port === there.port)) return true
  const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(container)}`, { echo: false })
  return code === 0
}
