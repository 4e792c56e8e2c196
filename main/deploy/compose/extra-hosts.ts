// Names that a product's containers find at an address of the user's choice: "database:10.0.0.5".

import { isIP } from 'node:net'
import { MAX_EXTRA_HOSTS } from '../../../common/deployments'
import { isObject } from '../../../common/texts'
import { SetupError } from './ports'

const LONGEST_NAME = 253
const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const NAME = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`)

const shown = (text: string): string => text.slice(0, 40) || '(blank)'

/** An IPv6 address has colons of its own. */
function halves(entry: string): [name: string, address: string] | null {
  const colon = entry.indexOf(':')
  return colon > 0 ? [entry.slice(0, colon), entry.slice(colon + 1)] : null
}

function parseExtraHost(item: unknown): string | null {
  let pair: [string, string] | null
  if (isObject(item)) {
    const { host, hostname, ip, address } = item as Record<string, unknown>
    pair = [String(host ?? hostname ?? ''), String(ip ?? address ?? '')]
    if (!pair.some(text => text.trim())) return null
  } else {
    const text = String(item ?? '').trim()
    if (!text) return null
    pair = halves(text)
    if (!pair) {
      throw new SetupError(`Extra hosts: “${shown(text)}” looks like hostname:ip (or hostname:host-gateway).`)
    }
  }
  const name = pair[0].trim().toLowerCase().replace(/\.$/, '')
  const address = pair[1].trim().toLowerCase()
  if (name.length > LONGEST_NAME || !NAME.test(name)) {
    throw new SetupError(`Extra hosts: “${shown(name)}” isn’t a host name.`)
  }
  if (address !== 'host-gateway' && !isIP(address)) {
    throw new SetupError(`Extra hosts: “${shown(address)}” isn’t an IP address or host-gateway.`)
  }
  return `${name}:${address}`
}

/** `stored` is what stays when nothing was given at all. */
export function parseExtraHosts(raw: unknown, stored: readonly string[] = []): readonly string[] {
  if (raw === undefined) return stored
  const hosts = new Map<string, string>()
  for (const item of itemsOf(raw)) {
    const entry = parseExtraHost(item)
    if (!entry) continue
    const [name = ''] = halves(entry) ?? []
    if (hosts.has(name)) throw new SetupError(`Extra hosts: “${name}” is listed twice.`)
    hosts.set(name, entry)
    if (hosts.size > MAX_EXTRA_HOSTS) throw new SetupError(`Extra hosts: up to ${MAX_EXTRA_HOSTS} entries.`)
  }
  return [...hosts.values()]
}

function itemsOf(raw: unknown): unknown[] {
  if (raw === null) return []
  if (Array.isArray(raw)) return raw
  if (typeof raw === 'string') return raw.split(/[\s,]+/)
  throw new SetupError(`Extra hosts: enter a list of hostname:ip entries.`)
}

/** A service's own, in either form of a compose file, and those of the setup, which win. */
export function mergeExtraHosts(
  existing: unknown,
  added: readonly string[],
): Record<string, string> | undefined {
  const own = Array.isArray(existing)
    ? // Newer versions of Compose write "name=address".
      existing.map(entry => halves(String(entry).replace(/^([^:=]+)=/, '$1:')))
    : Object.entries(existing ?? {}).filter(([, address]) => typeof address === 'string' && address)
  const all = [...own, ...added.map(halves)].filter(pair => pair !== null)
  return all.length ? Object.fromEntries(all) : undefined
}
