// Reads the port that the product listens on, and the ports of the host that lead to it.

import type { DeploySetup, HostPort } from '../../../../../common/deploy-setup'
import { parseHostPorts } from '../../../../deploy/compose/host-ports'
import {
  LAST_PORT,
  type Ports,
  parsePorts,
  portOf,
  rowsOf,
  SetupError,
} from '../../../../deploy/compose/ports'
import type { SetupInput } from './records'

const DEFAULT_PORT = 3000
const HOST_PORT_MISSING =
  'Ports: give the first row (the app’s) a host port too — the other ports are published only next to a fixed one.'

/**
 * `ports` has the product's own port in its first row. Without any row, that port is `containerPort`, or else the stored one. Older
 * callers send `hostPorts` for the host's port. `isHosted`: a hosting service runs the product, which needs no port then.
 */
export function portsOf(
  { ports, containerPort, hostPorts }: SetupInput,
  stored: DeploySetup | null,
  isHosted: boolean,
): Ports {
  if (ports) {
    const typedPorts = rowsOf(ports, HOST_PORT_MISSING)
    if (typedPorts) return typedPorts
  }
  const port = containerPort === undefined && stored ? stored.containerPort : portOf(containerPort)
  if (!port && !isHosted) throw new SetupError(`The container port is a number from 1 to ${LAST_PORT}.`)
  const ownPort = port || stored?.containerPort || DEFAULT_PORT
  return { containerPort: ownPort, ports: publishedFor(ownPort) }

  /** The rows of published ports. The first one belongs to the product's own port, and follows when that changes. */
  function publishedFor(container: number): readonly HostPort[] {
    // Rows were sent, but none has anything in it: no port is to be published.
    if (ports !== undefined) return []
    if (hostPorts !== undefined) {
      const [host] = parseHostPorts(hostPorts) ?? []
      return host ? [{ container, host }] : []
    }
    const [ownRow, ...otherRows] = stored?.ports ?? []
    return ownRow ? parsePorts([{ ...ownRow, container }, ...otherRows]) : []
  }
}
