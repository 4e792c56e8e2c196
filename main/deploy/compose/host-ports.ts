// The two ports of a host between which a product's versions change: the user's choice, and whether they are free.

import type { SshHost } from '../../../common/connections'
import { ssh } from '../../connectors/ssh/run'
import type { Env } from '../../core/platform'
import { listeningPorts } from './listening-ports'
import { LAST_PORT, portOf, SetupError } from './ports'

/**
 * What people type, as "8080 8081". A single port gets the next one beside it. Null: the application chooses. Throws a
 * `SetupError` for whatever won't do.
 */
export function parseHostPorts(raw: unknown): [number, number] | null {
  const texts = Array.isArray(raw) ? raw.map(String) : String(raw ?? '').split(/[\s,;/–-]+/)
  const pieces = texts.filter(text => text.trim())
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

/** Who has a port: a container that publishes it, or another program that listens there. */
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

/** Reads what `LIST_PORTS` prints. */
export function portsInUse(output: string): Map<number, PortUser> {
  const [published = '', sockets = ''] = output.split('#\n')
  const users = new Map<number, PortUser>(
    listeningPorts(sockets).map(({ port, loopback }) => [
      port,
      { listener: `${loopback ? '127.0.0.1' : '*'}:${port}` },
    ]),
  )
  for (const line of published.split('\n')) {
    const [container = '', project = '', ports = ''] = line.split('|')
    // "0.0.0.0:8080-8082->3000-3002/tcp"
    for (const [, first, last = first] of ports.matchAll(/:(\d+)(?:-(\d+))?->[\d-]+\/tcp/g)) {
      for (let port = Number(first); port <= Number(last); port++) users.set(port, { container, project })
    }
  }
  return users
}

interface AskedPorts {
  projectId: string
  ports: readonly number[]
  /** Whether the user has chosen them, in the environment's setup. Otherwise another port will do as well. */
  areChosen: boolean
}

/** The row of the checks before a deployment that tells whether the ports are free on the host. Never throws. */
export async function hostPortsCheck(
  host: SshHost,
  { projectId, ports, areChosen }: AskedPorts,
  env: Env,
  signal?: AbortSignal,
): Promise<PreflightRow> {
  const row = (status: PreflightRow['status'], detail: string): PreflightRow => ({
    key: 'host_ports',
    label: 'Host ports',
    status,
    detail,
  })
  const portsText = `${ports.join(' / ')} (${areChosen ? 'set in the environment setup' : 'automatic'})`
  const { code, stdout } = await ssh(host, LIST_PORTS, env, { signal, timeoutMs: CHECK_MS })
  if (code !== 0) return row('warn', `${portsText} · couldn’t check them on the host`)

  const users = portsInUse(stdout)
  const takenPorts = ports.flatMap(port => {
    const { container, project, listener } = users.get(port) ?? {}
    if (container) return project === projectId ? [] : [`${port} (container ${container})`]
    return listener ? [`${port} (${listener}, outside Docker)`] : []
  })
  if (!takenPorts.length) return row('ok', portsText)
  const inUse = `In use on the host: ${takenPorts.join(', ')}.`
  if (!areChosen) return row('ok', `${portsText}. ${inUse} The new version takes the next free port.`)
  const isOne = takenPorts.length === 1
  return row(
    'fail',
    `${inUse} The new version can’t publish ${isOne ? 'it' : 'them'}. Pick free host ports in the environment setup (Ports), or free ${isOne ? 'that one' : 'those'}.`,
  )
}
