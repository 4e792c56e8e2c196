// The port that the application listens on, and those that the host publishes for it.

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
const HOST_TOO =
  'Ports: give the first row (the app’s) a host port too — the other ports are published only next to a fixed one.'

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
  if (!port && !isHosted) throw new SetupError(`The container port is a number from 1 to ${LAST_PORT}.`)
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
