// Checks whether visitors will reach the release: whether its DNS record leads to the proxy, and whether HTTPS works.

import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { addressesOf } from '../../../deploy/dns/lookup'
import type { ZoneInfo } from '../../../deploy/dns/records'
import { httpsOnly } from '../../../deploy/publish/https-only'
import type { ProductionConfig } from '../records'

type Verdict = { passed: boolean; detail: string }
/** Answers the IP addresses of a name. */
type AddressLookup = (name: string) => Promise<string[]>

/** Asks as this computer would: it may know the proxy by a name of its own network. */
const addressesHere: AddressLookup = async name => {
  if (isIP(name)) return [name]
  const found = await lookup(name, { all: true }).catch(() => [])
  return [...new Set(found.map(({ address }) => address))]
}

/** Whether two host names are the same. */
const same = (one: string, other: string | null): boolean => one.toLowerCase() === other?.toLowerCase()

/** Names or addresses under which this computer reaches the two hosts. */
interface Hosts {
  proxyHost: string
  dockerHost: string | null
}

export async function targetCheck(
  { hostname, dnsTarget, dnsTargetFrom }: Pick<ProductionConfig, 'hostname' | 'dnsTarget' | 'dnsTargetFrom'>,
  { proxyHost, dockerHost }: Hosts,
  look: { here: AddressLookup; publicly: AddressLookup } = { here: addressesHere, publicly: addressesOf },
): Promise<Verdict> {
  if (same(dnsTarget, proxyHost)) {
    return { passed: true, detail: `${hostname} → Nginx Proxy Manager (${proxyHost})` }
  }
  const [target, proxy, docker] = await Promise.all([
    look.publicly(dnsTarget),
    look.here(proxyHost),
    dockerHost ? look.here(dockerHost) : Promise.resolve<string[]>([]),
  ])
  const [proxyAddress] = proxy
  const shownProxy =
    proxyAddress && !same(proxyAddress, proxyHost) ? `${proxyHost}, ${proxyAddress}` : proxyHost
  if (target.some(address => proxy.includes(address))) {
    return { passed: true, detail: `${hostname} → Nginx Proxy Manager (${dnsTarget} · ${proxyHost})` }
  }

  const advice =
    dnsTargetFrom === 'setup'
      ? 'Clear DNS target in the production setup: blank points the name at Nginx Proxy Manager.'
      : 'Set DNS target in the production setup to Nginx Proxy Manager’s public address.'
  const isDocker = same(dnsTarget, dockerHost) || target.some(address => docker.includes(address))
  if (isDocker && !docker.some(address => proxy.includes(address))) {
    const detail = `${hostname} would point at ${dnsTarget}, the Docker host, not at Nginx Proxy Manager (${shownProxy}): visitors wouldn’t reach the proxy. ${advice}`
    return { passed: false, detail }
  }
  if (!target.length) {
    const detail = `${dnsTarget} has no public address: a record for ${hostname} pointed at it wouldn’t reach anything. ${advice}`
    return { passed: false, detail }
  }
  const detail = `${hostname} → ${dnsTarget} (not Nginx Proxy Manager’s address, ${shownProxy}: it must forward to it)`
  return { passed: true, detail }
}

/** `zone` is what Cloudflare knows of the name's domain. Null: it can't be asked. */
export function httpsCheck(
  { hostname, proxied }: Pick<ProductionConfig, 'hostname' | 'proxied'>,
  hasCertificate: boolean,
  zone: ZoneInfo | null,
): Verdict {
  const isInUse = zone?.zone && !zone.paused
  if (isInUse && zone.status && zone.status !== 'active') {
    const detail = `Cloudflare’s zone ${zone.zone} is ${zone.status}: the record for ${hostname} wouldn’t reach visitors until it’s active (the domain’s name servers at the registrar must be Cloudflare’s).`
    return { passed: false, detail }
  }
  const mode = proxied && zone?.mode ? ` (Cloudflare SSL mode ${zone.mode})` : ''
  if (hasCertificate) return { passed: true, detail: `TLS on Nginx Proxy Manager${mode}` }
  const httpsNote = httpsOnly(hostname)
    ? `${hostname.slice(hostname.lastIndexOf('.'))} names open only over HTTPS: `
    : ''
  const detail = `${httpsNote}no certificate for ${hostname} yet, step 5 asks Let’s Encrypt for one${mode}`
  return { passed: true, detail }
}
