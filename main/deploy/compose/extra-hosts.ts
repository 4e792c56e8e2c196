// Names that a product's containers find at an address of the user's choice: "database:10.0.0.5".

import { isIP } from 'node:net'
import { MAX_EXTRA_HOSTS } from '../../../common/deployments'
import { isObject } from '../../../common/texts'
import { SetupError } from './ports'

const LONGEST_NAME = 253
/** One part of a host name, between two dots. */
const LABEL = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const HOST_NAME = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`)

const inMessage = (text: string): string => text.slice(0, 40) || '(blank)'

/** Splits at the first colon: an IPv6 address has more of them. Null: there is no name. */
function splitEntry(entry: string): [name: string, address: string] | null {
  const colon = entry.indexOf(':')
  return colon > 0 ? [entry.slice(0, colon), entry.slice(colon + 1)] : null
}

/** What people type or agents suggest, as "database:10.0.0.5". Null: a row that was left blank. */
function parseExtraHost(item: unknown): string | null {
  let pair: [string, string] | null
  if (isObject(item)) {
    const { host, hostname, ip, address } = item as Record<string, unknown>
    pair = [String(host ?? hostname ?? ''), String(ip ?? address ?? '')]
    if (!pair.some(text => text.trim())) return null
  } else {
    const text = String(item ?? '').trim()
    if (!text) return null
    pair = splitEntry(text)
    if (!pair) {
      throw new SetupError(
        `Extra hosts: “${inMessage(text)}” looks like hostname:ip (or hostname:host-gateway).`,
      )
    }
  }

  const name = pair[0].trim().toLowerCase().replace(/\.$/, '')
  const address = pair[1].trim().toLowerCase()
  if (name.length > LONGEST_NAME || !HOST_NAME.test(name)) {
    throw new SetupError(`Extra hosts: “${inMessage(name)}” isn’t a host name.`)
  }
  if (address !== 'host-gateway' && !isIP(address)) {
    throw new SetupError(`Extra hosts: “${inMessage(address)}” isn’t an IP address or host-gateway.`)
  }
  return `${name}:${address}`
}

/** `stored` are the hosts that stay when `raw` is undefined: whoever saves the setup hasn't touched them. */
export function parseExtraHosts(raw: unknown, stored: readonly string[] = []): readonly string[] {
  if (raw === undefined) return stored
  const hosts = new Map<string, string>()
  for (const item of itemsOf(raw)) {
    const entry = parseExtraHost(item)
    if (!entry) continue
    const [name = ''] = splitEntry(entry) ?? []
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

/** The hosts of a service in a compose file, and those of the setup, which win. Undefined: there are none. */
export function mergeExtraHosts(
  existing: unknown,
  added: readonly string[],
): Record<string, string> | undefined {
  const pairs = [...hostsOfService(existing), ...added.map(splitEntry)].filter(pair => pair !== null)
  return pairs.length ? Object.fromEntries(pairs) : undefined
}

/** A compose file has them as a list or as a record. */
function hostsOfService(existing: unknown): ([name: string, address: string] | null)[] {
  if (Array.isArray(existing)) {
    // Newer versions of Compose write "name=address".
    return existing.map(entry => splitEntry(String(entry).replace(/^([^:=]+)=/, '$1:')))
  }
  return Object.entries(existing ?? {}).filter(([, address]) => typeof address === 'string' && address)
}
