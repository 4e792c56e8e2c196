// The ports of a product's container that its host publishes, as people write them.

import type { DeploySetup, HostPort } from '../../../common/deploy-setup'
import { MAX_PORTS } from '../../../common/deployments'
import { isObject } from '../../../common/texts'

export const LAST_PORT = 65_535

/** Somebody has entered what a setup can't have. The dialog shows the message. */
export class SetupError extends Error {}

/** Undefined: the field is blank. Null: what is in it isn't a port. */
export function portOf(value: unknown): number | null | undefined {
  const text = String(value ?? '').trim()
  if (!text) return undefined
  const port = /^\d+$/.test(text) ? Number(text) : 0
  return port >= 1 && port <= LAST_PORT ? port : null
}

const SEPARATOR = /\s*(?:→|->|:)\s*/g

/**
 * A text like "3000→8080", or an object with both ports, by any name that people and agents give them. Null: the row is blank.
 */
function parsePort(item: unknown): HostPort | null {
  let pair: unknown[]
  if (isObject(item)) {
    const { container, containerPort, target, host, hostPort, published } = item as Record<string, unknown>
    pair = [container ?? containerPort ?? target, host ?? hostPort ?? published]
  } else {
    const text = String(item ?? '').trim()
    if (!text) return null
    pair = text.split(SEPARATOR)
    if (pair.length !== 2) {
      throw new SetupError(`Ports: “${text.slice(0, 40)}” looks like container→host (3000→8080).`)
    }
  }
  const [container, host] = pair.map(portOf)
  if (container === undefined && host === undefined) return null
  if (!container) throw new SetupError(`Ports: the container port is a number from 1 to ${LAST_PORT}.`)
  if (!host) throw new SetupError(`Ports: the host port for ${container} is a number from 1 to ${LAST_PORT}.`)
  return { container, host }
}

/** `stored` are the ports that stay when `raw` is undefined: whoever saves the setup hasn't touched them. */
export function parsePorts(raw: unknown, stored: readonly HostPort[] = []): readonly HostPort[] {
  if (raw === undefined) return stored
  const ports: HostPort[] = []
  for (const item of portRows(raw)) {
    const port = parsePort(item)
    if (!port) continue
    if (ports.some(({ host }) => host === port.host)) {
      throw new SetupError(`Ports: host port ${port.host} is listed twice.`)
    }
    if (ports.some(({ container }) => container === port.container)) {
      throw new SetupError(`Ports: container port ${port.container} is listed twice.`)
    }
    ports.push(port)
    if (ports.length > MAX_PORTS) throw new SetupError(`Ports: up to ${MAX_PORTS} ports.`)
  }
  return ports
}

/** One for each port: a text like "3000→8080", or an object. */
function portRows(raw: unknown): unknown[] {
  if (raw === null) return []
  if (Array.isArray(raw)) return raw
  if (typeof raw === 'string') return raw.replace(SEPARATOR, '→').split(/[\s,;]+/)
  throw new SetupError('Ports: enter a list of container → host ports.')
}

// ── With the application's own port ──────────────────────────────────────────────────────────────────────────────

export type Ports = Required<Pick<DeploySetup, 'containerPort' | 'ports'>>

const FIRST_ROW = 'Ports: the first row is the port the app listens on inside the container'

/**
 * Reads the rows of the dialog. The first is for the port that the application listens on. Its host port may be missing: then one
 * is chosen for it, and no other row can be published. `hostPortMissing` is the message for whoever has filled in more rows all
 * the same. Null: no row has anything in it.
 */
export function rowsOf(ports: unknown, hostPortMissing: string): Ports | null {
  const rows = portRows(ports).filter(row => !isBlank(row))
  const [first] = rows
  if (!rows.length) return null
  const [container, host] = sidesOf(first)
  const containerPort = portOf(container)
  if (!containerPort) throw new SetupError(`${FIRST_ROW}, a number from 1 to ${LAST_PORT}.`)
  const hasHostPort = typeof first === 'object' ? portOf(host) !== undefined : host !== undefined
  if (hasHostPort) return { containerPort, ports: parsePorts(rows) }
  if (rows.length > 1) throw new SetupError(hostPortMissing)
  return { containerPort, ports: [] }
}

/** The container's port and the host's, as they were entered. */
function sidesOf(row: unknown): unknown[] {
  if (typeof row !== 'object' || row === null) return String(row).split(/\s*(?:→|->|:)\s*/)
  const { container, host } = row as Record<string, unknown>
  return [container, host]
}

const isBlank = (row: unknown): boolean => sidesOf(row ?? '').every(side => portOf(side) === undefined)
