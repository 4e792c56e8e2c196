// The two ports of a host between which a product's versions change: the user's choice, and whether they are free.

import type { SshHost } from '../../../common/connections'
import { ssh } from '../../connectors/ssh/run'
import type { Env } from '../../core/platform'
import { listeningPorts } from './listening-ports'
import { LAST_PORT, portOf, SetupError } from './ports'

/** Null: the application chooses. */
export function parseHostPorts(raw: unknown): [number, number] | null {
  const pieces = (Array.isArray(raw) ? raw.map(String) : String(raw ?? '').split(/[\s,;/–-]+/)).filter(
    piece => piece.trim(),
  )
  if (!pieces.length) return null
  if (pieces.length > 2) throw new SetupError('Host ports: two ports at most, like 8080 8081.')
  const [first, second] = pieces.map(portOf)
  if (!first || second === null) throw new SetupError(`Host ports are numbers from 1 to ${LAST_PORT}.`)
  if (second === undefined && first === LAST_PORT) {
    throw new SetupError(`Host ports: ${first} is the last port; give two ports.`)
  }
  if (first === second) {
    throw new SetupError(
      'Host ports: two different ports (one per version, so the new one starts next to the live one).',
    )
  }
  return [first, second ?? first + 1]
}

interface PreflightRow {
  key: 'host_ports'
  label: string
  status: 'ok' | 'warn' | 'fail'
  detail: string
}

const CHECK_MS = 30_000

/** What has a port: a container that publishes it, or whatever else listens there. */
interface PortUser {
  container?: string
  /** The id of the container's project. */
  project?: string
  /** "127.0.0.1:5432" */
  listener?: string
}

/** Prints what `portsInUse` reads. The kernel's own list is there whichever tools the host has. */
export const LIST_PORTS = `docker ps --format '{{.Names}}|{{.Label "plovin.project"}}|{{.Ports}}' 2>/dev/null
echo '#'
cat /proc/net/tcp /proc/net/tcp6 2>/dev/null || true`

export function portsInUse(listed: string): Map<number, PortUser> {
  const [published = '', sockets = ''] = listed.split('#\n')
  const all = new Map<number, PortUser>(
    listeningPorts(sockets).map(({ port, loopback }) => [
      port,
      { listener: `${loopback ? '127.0.0.1' : '*'}:${port}` },
    ]),
  )
  for (const line of published.split('\n')) {
    const [container = '', project = '', ports = ''] = line.split('|')
    for (const [, first, last = first] of ports.matchAll(/:(\d+)(?:-(\d+))?->[\d-]+\/tcp/g)) {
      for (let port = Number(first); port <= Number(last); port++) all.set(port, { container, project })
    }
  }
  return all
}

/** `configured`: the ports are the user's own choice. Never throws. */
export async function hostPortsCheck(
  host: SshHost,
  ports: readonly number[],
  projectId: string,
  configured: boolean,
  env: Env,
  signal?: AbortSignal,
): Promise<PreflightRow> {
  const row = (status: PreflightRow['status'], detail: string): PreflightRow => ({
    key: 'host_ports',
    label: 'Host ports',
    status,
    detail,
  })
  const which = `${ports.join(' / ')} (${configured ? 'set in the environment setup' : 'automatic'})`
  const { code, stdout } = await ssh(host, LIST_PORTS, env, { signal, timeoutMs: CHECK_MS })
  if (code !== 0) return row('warn', `${which} · couldn’t check them on the host`)
  const used = portsInUse(stdout)
  const taken = ports.flatMap(port => {
    const { container, project, listener } = used.get(port) ?? {}
    if (container) return project === projectId ? [] : [`${port} (container ${container})`]
    return listener ? [`${port} (${listener}, outside Docker)`] : []
  })
  if (!taken.length) return row('ok', which)
  const inUse = `In use on the host: ${taken.join(', ')}.`
  if (!configured) return row('ok', `${which}. ${inUse} The new version takes the next free port.`)
  const [them, those] = taken.length > 1 ? ['them', 'those'] : ['it', 'that one']
  return row(
    'fail',
    `${inUse} The new version can’t publish ${them}. Pick free host ports in the environment setup (Ports), or free ${those}.`,
  )
}
