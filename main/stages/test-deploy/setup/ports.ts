// The port that the application listens on, and those that the host publishes for it.

import { parseHostPorts } from '../../../deploy/compose/host-ports'
import { LAST_PORT, PortsError, parsePorts, portOf, portRows } from '../../../deploy/compose/ports'
import type { DeploySetup, HostPort } from '../../../deploy/setup'
import type { SetupInput } from '../records'

const DEFAULT_PORT = 3000
const FIRST_ROW = 'Ports: the first row is the port the app listens on inside the container'
const HOST_TOO =
  'Ports: give the first row (the app’s) a host port too — the other ports are published only next to a fixed one.'

export type Ports = Required<Pick<DeploySetup, 'containerPort' | 'ports'>>

export function portsOf(
  { ports, containerPort, hostPorts }: SetupInput,
  stored: DeploySetup | null,
  isHosted: boolean,
): Ports {
  if (ports) {
    const given = rowsOf(ports, HOST_TOO)
    if (given) return given
  }
  const port = containerPort === undefined && stored ? stored.containerPort : portOf(containerPort)
  if (!port && !isHosted) throw new PortsError(`The container port is a number from 1 to ${LAST_PORT}.`)
  const own = port || stored?.containerPort || DEFAULT_PORT
  return { containerPort: own, ports: publishedFor(own) }

  function publishedFor(container: number): readonly HostPort[] {
    if (ports !== undefined) return []
    if (hostPorts !== undefined) {
      const [host] = parseHostPorts(hostPorts) ?? []
      return host ? [{ container, host }] : []
    }
    const [first, ...others] = stored?.ports ?? []
    return first ? parsePorts([{ ...first, container }, ...others]) : []
  }
}

/**
 * The first row's host port may be missing: then the application chooses it, and no other row can be published, which `hostToo` says.
 * Null: no row has anything in it.
 */
export function rowsOf(ports: unknown, hostToo: string): Ports | null {
  const rows = portRows(ports, 'Ports').filter(row => !isBlank(row))
  const [first] = rows
  if (!rows.length) return null
  const [container, host] = sidesOf(first)
  const containerPort = portOf(container)
  if (!containerPort) throw new PortsError(`${FIRST_ROW}, a number from 1 to ${LAST_PORT}.`)
  const isAlone = typeof first === 'object' ? portOf(host) === undefined : host === undefined
  if (!isAlone) return { containerPort, ports: parsePorts(rows) }
  if (rows.length > 1) throw new PortsError(hostToo)
  return { containerPort, ports: [] }
}

function sidesOf(row: unknown): unknown[] {
  if (typeof row !== 'object' || row === null) return String(row).split(/\s*(?:→|->|:)\s*/)
  const { container, host } = row as Record<string, unknown>
  return [container, host]
}

const isBlank = (row: unknown): boolean => sidesOf(row ?? '').every(side => portOf(side) === undefined)
