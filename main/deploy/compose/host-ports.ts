// The two ports of a host between which a product's versions change: the user's choice, and whether they are free.

import type { SshHost } from '../../connectors/ssh/host'
import { ssh } from '../../connectors/ssh/run'
import type { Env } from '../../core/platform'
import { shellQuoted } from '../../core/process'
import { LAST_PORT, portOf } from './ports'

export class HostPortsError extends Error {}

/** Null: the application chooses. */
export function parseHostPorts(raw: unknown): [number, number] | null {
  const pieces = (Array.isArray(raw) ? raw.map(String) : String(raw ?? '').split(/[\s,;/–-]+/)).filter(
    piece => piece.trim(),
  )
  if (!pieces.length) return null
  if (pieces.length > 2) throw new HostPortsError('Host ports: two ports at most, like 8080 8081.')
  const [first, second] = pieces.map(portOf)
  if (!first || second === null) throw new HostPortsError(`Host ports are numbers from 1 to ${LAST_PORT}.`)
  if (second === undefined && first === LAST_PORT)
    throw new HostPortsError(`Host ports: ${first} is the last port; give two ports.`)
  if (first === second) {
    throw new HostPortsError(
      'Host ports: two different ports (one per version, so the new one starts next to the live one).',
    )
  }
  return [first, second ?? first + 1]
}

export interface PreflightRow {
  key: 'host_ports'
  label: string
  status: 'ok' | 'warn' | 'fail'
  detail: string
}

const CHECK_MS = 30_000

const look = (port: number): string =>
  [
    `c=$(docker ps --filter publish=${port} --format '{{.Names}} {{.Label "plovin.project"}}' 2>/dev/null | head -n1)`,
    `l=$( (ss -ltnH 2>/dev/null || netstat -ltn 2>/dev/null) | awk '{print $4}' | grep -E '[:.]${port}$' | head -n1)`,
    `echo ${shellQuoted(String(port))}"|$c|$l"`,
  ].join('; ')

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
    ...{ key: 'host_ports', label: 'Host ports' },
    ...{ status, detail },
  })
  const which = `${ports.join(' / ')} (${configured ? 'set in the environment setup' : 'automatic'})`
  const { code, stdout } = await ssh(host, ports.map(look).join('; '), env, { signal, timeoutMs: CHECK_MS })
  if (code !== 0) return row('warn', `${which} · couldn’t check them on the host`)
  const taken = stdout.split('\n').flatMap(line => {
    const [port, container = '', listener] = line.split('|')
    const [name, owner] = container.split(' ')
    if (name) return owner === projectId ? [] : [`${port} (container ${name})`]
    return listener ? [`${port} (${listener}, outside Docker)`] : []
  })
  if (!taken.length) return row('ok', which)
  const inUse = `In use on the host: ${taken.join(', ')}.`
  if (configured) {
    const [them, those] = taken.length > 1 ? ['them', 'those'] : ['it', 'that one']
    return row(
      'fail',
      `${inUse} The new version can’t publish ${them}. Pick free host ports in the environment setup (Ports), or free ${those}.`,
    )
  }
  const advice = 'Set a free host port for the app in the environment setup (Ports).'
  return taken.length === ports.length
    ? row('fail', `${inUse} The new version has nowhere to start. ${advice}`)
    : row(
        'warn',
        `${inUse} Versions alternate between both ports, so one deployment in two would fail. ${advice}`,
      )
}
