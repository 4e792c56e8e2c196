/** The ports and extra hosts of a container as rows that are typed in, and as they are stored and sent. */
import type { HostPort } from '../../../../common/deploy-setup'

/** Both are digits, or empty while nothing is typed. */
export interface PortRow {
  container: string
  host: string
}

export const portRows = (ports: readonly HostPort[] = []): PortRow[] =>
  ports.map(({ container, host }) => ({ container: String(container), host: String(host) }))

export const portValues = (rows: readonly PortRow[]): PortRow[] =>
  rows
    .map(({ container, host }) => ({ container: container.trim(), host: host.trim() }))
    .filter(({ container, host }) => container || host)

/** What is left of a typed text in a field for a port: its first five digits. */
export const digits = (text: string): string => text.replace(/\D/g, '').slice(0, 5)

export const portsLabel = (ports: readonly HostPort[]): string =>
  ports.map(({ container, host }) => `${container}→${host}`).join(', ')

export interface ExtraHostRow {
  host: string
  ip: string
}

/** Takes entries such as "db:10.0.0.5" apart at their first colon: an IPv6 address has colons of its own. */
export const extraHostRows = (entries: readonly string[] = []): ExtraHostRow[] =>
  entries.map(entry => {
    const [host = '', ...addressParts] = entry.split(':')
    return { host, ip: addressParts.join(':') }
  })

export const extraHostValues = (rows: readonly ExtraHostRow[]): string[] =>
  rows
    .map(({ host, ip }) => ({ host: host.trim(), ip: ip.trim() }))
    .filter(({ host, ip }) => host || ip)
    .map(({ host, ip }) => `${host}:${ip}`)
