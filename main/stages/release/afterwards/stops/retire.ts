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

/** "later": something doesn't answer, and so the version runs on. "over": it serves again, or doesn't run any more. */
type Retired = 'stopped' | 'over' | 'later'

const DAY_MS = 86_400_000

export async function retire({ projectId, container }: ContainerStop, now = Date.now()): Promise<Retired> {
  const newest = await listDeployments(projectId, 'production', 1)
  const isDeleted = !newest.ok && newest.error.code === 'not_found'
  // A way back may be starting it just now.
  if (!isDeleted && (!newest.ok || newest.data[0]?.result === 'in_progress')) return 'later'
  const [host, login] = await Promise.all([readTestHost(), readProxyLogin()])
  if (!host || !login) return 'later'
  const context = await hostContext('production', { project: { id: projectId }, host })
  const containers = await listContainers(context)
  const there = containers.find(({ name }) => name === container)
  if (!there?.running) return 'over'
  // Other hosts have the same ports. What this project's own names lead to counts under any name of the host.
  const plans = Object.values(readIndex(projectId)).map(({ plan }) => plan)
  const names = new Set([host.host, ...plans.map(({ forwardHost }) => forwardHost)])
  const isServing = async () =>
    (await listProxyHosts(await signIn(login))).some(
      ({ enabled, forward_port, forward_host, domain_names }) =>
        enabled &&
        forward_port === there.port &&
        (names.has(forward_host) || plans.some(({ hostname }) => domain_names.includes(hostname))),
    )
  if (await isServing()) return 'over'
  const { code } = await onHost(context, `docker stop -t 10 ${shellQuoted(container)}`, { echo: false })
  if (code !== 0) return 'later'
  // The computer may have slept in between, and somebody has gone back to it.
  if (await isServing().catch(() => false)) {
    await onHost(context, `docker start ${shellQuoted(container)}`, { echo: false })
    return 'over'
  }
  await removeForgotten(context, containers, now).catch(() => {})
  return 'stopped'
}

/** Nobody can go back to what was live so long ago. */
async function removeForgotten(
  context: HostContext,
  containers: readonly HostContainer[],
  now: number,
): Promise<void> {
  const stopped = containers.filter(({ running }) => !running).map(({ name }) => shellQuoted(name))
  if (!stopped.length) return
  const inspect = `docker inspect --format '{{.Name}} {{.State.FinishedAt}}' ${stopped.join(' ')}`
  const { stdout } = await onHost(context, inspect, { echo: false })
  const old = stdout.split('\n').flatMap(line => {
    const [name = '', at = ''] = line.replace(/^\//, '').split(' ')
    return now - Date.parse(at) > ROLLBACK_DAYS * DAY_MS ? [name] : []
  })
  for (const name of old) {
    // Nobody has that anywhere else.
    const own = await Promise.all([writtenOutside(context, name), ownVolumes(context, name)]).catch(
      () => null,
    )
    if (!own || own.flat().length) continue
    const files = ['.env', '.env.sh'].map(end => `"$HOME"/.plovin/${shellQuoted(name + end)}`)
    await onHost(context, `docker rm ${shellQuoted(name)} && rm -f ${files.join(' ')}`, { echo: false })
  }
}

export interface ContainerStop {
  projectId: string
  container: string
  /** Whose it was, and for which release it went. */
  deploymentId: string | null
  at: string
  workspaceId: string | null
  userId: string | null
}
