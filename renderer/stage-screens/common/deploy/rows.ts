/** The ports and extra hosts of a container as rows that are typed in, and as they are stored and sent. */
import type { HostPort } from '../../../../common/deploy-setup'

/** Digits, or nothing yet. */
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

/** What can be the beginning of a port. */
export const digits = (text: string): string => text.replace(/\D/g, '').slice(0, 5)

export const portsLabel = (ports: readonly HostPort[]): string =>
  ports.map(({ container, host }) => `${container}→${host}`).join(', ')

export interface ExtraHostRow {
  host: string
  ip: string
}

/** An IPv6 address has colons of its own. */
export const extraHostRows = (entries: readonly string[] = []): ExtraHostRow[] =>
  entries.map(entry => {
    const [host = '', ...ip] = entry.split(':')
    return { host, ip: ip.join(':') }
  })

export const extraHostValues = (rows: readonly ExtraHostRow[]): string[] =>
  rows
    .map(({ host, ip }) => ({ host: host.trim(), ip: ip.trim() }))
    .filter(({ host, ip }) => host || ip)
    .map(({ host, ip }) => `${host}:${ip}`)
