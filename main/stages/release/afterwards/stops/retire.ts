// Stops a version that has gone out of production, once it is certain that nobody is led there any more.

import { listProxyHosts, readProxyLogin, readTestHost, signIn } from '../../../../connectors'
import { ROLLBACK_DAYS } from '../../../../core/bridge/release'
import { shellQuoted } from '../../../../core/process'
import {
  type HostContainer,
  type HostContext,
  hostContext,
  listContainers,
} from '../../../../deploy/host/containers'
import { onHost } from '../../../../deploy/host/on-host'
import { ownVolumes, writtenOutside } from '../../../../deploy/host/written'
import { listDeployments } from '../../../../deploy/service'
import { readIndex } from '../../record/index-file'

/**
 * "stopped": it ran, and was stopped. "over": there is nothing to stop, since it serves visitors again or doesn't run any more. "later":
 * something doesn't answer, so the version runs on and has to be looked at again.
 */
type Retired = 'stopped' | 'over' | 'later'

const DAY_MS = 86_400_000

/** Stops a container, unless visitors are led to it. After that, containers that have ended long ago are removed. */
export async function retireContainer(
  { projectId, container }: ContainerStop,
  now = Date.now(),
): Promise<Retired> {
  const newest = await listDeployments(projectId, 'production', 1)
  const isDeleted = !newest.ok && newest.error.code === 'not_found'
  // A rollback may be starting this container just now.
  if (!isDeleted && (!newest.ok || newest.data[0]?.result === 'in_progress')) return 'later'
  const [host, login] = await Promise.all([readTestHost(), readProxyLogin()])
  if (!host || !login) return 'later'
  const context = await hostContext('production', { project: { id: projectId }, host })
  const containers = await listContainers(context)
  const listedContainer = containers.find(({ name }) => name === container)
  if (!listedContainer?.running) return 'over'

  // The proxy also leads to other hosts, which have the same ports. So besides the port, the host has to be this one under any of its
  // names, or the address has to be one of this project's.
  const plans = Object.values(readIndex(projectId)).map(({ plan }) => plan)
  const hostNames = new Set([host.host, ...plans.map(({ forwardHost }) => forwardHost)])
  const isServing = async () =>
    (await listProxyHosts(await signIn(login))).some(
      ({ enabled, forward_port, forward_host, domain_names }) =>
        enabled &&
        forward_port === listedContainer.port &&
        (hostNames.has(forward_host) || plans.some(({ hostname }) => domain_names.includes(hostname))),
    )
  if (await isServing()) return 'over'

  const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(container)}`, { echo: false })
  if (code !== 0) return 'later'
  // While this computer slept in between, somebody may have gone back to this version.
  if (await isServing().catch(() => false)) {
    await onHost(context, `docker start ${shellQuoted(container)}`, { echo: false })
    return 'over'
  }
  await removeOldContainers(context, containers, now).catch(() => {})
  return 'stopped'
}

/** Removes containers that have ended so long ago that nobody can go back to them. */
async function removeOldContainers(
  context: HostContext,
  containers: readonly HostContainer[],
  now: number,
): Promise<void> {
  const stopped = containers.filter(({ running }) => !running).map(({ name }) => shellQuoted(name))
  if (!stopped.length) return
  const inspect = `docker inspect --format '{{.Name}} {{.State.FinishedAt}}' ${stopped.join(' ')}`
  const { stdout } = await onHost(context, inspect, { echo: false })
  const old = stdout.split('\n').flatMap(line => {
    const [name = '', finishedAt = ''] = line.replace(/^\//, '').split(' ')
    return now - Date.parse(finishedAt) > ROLLBACK_DAYS * DAY_MS ? [name] : []
  })
  for (const name of old) {
    // Files that only this container has would be lost with it, so then it stays.
    const storedFiles = await Promise.all([writtenOutside(context, name), ownVolumes(context, name)]).catch(
      () => null,
    )
    if (!storedFiles || storedFiles.flat().length) continue
    const files = ['.env', '.env.sh'].map(end => `"$HOME"/.plovin/${shellQuoted(name + end)}`)
    await onHost(context, `docker rm ${shellQuoted(name)} && rm -f ${files.join(' ')}`, { echo: false })
  }
}

/** A container that is to be stopped at a certain time. */
export interface ContainerStop {
  projectId: string
  container: string
  /** The release that has taken its place. */
  deploymentId: string | null
  /** When it is stopped. */
  at: string
  workspaceId: string | null
  /** The user who has released. While somebody else is signed in, the stop waits. */
  userId: string | null
}
