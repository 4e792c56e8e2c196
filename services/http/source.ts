// Which computer a request comes from: for counting somebody's tries, and for the log.

import { BlockList, isIP, isIPv4 } from 'node:net'
import type { HttpBindings } from '@hono/node-server'
import type { Context } from 'hono'
import type { House } from '../house'

/**
 * Private networks, where a proxy of the server's operator may stand. Unless the operator has named their
 * proxies, nobody from elsewhere is believed when they say whom they ask for.
 */
const PRIVATE_NETWORKS = new BlockList()
for (const [network, bits] of [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  PRIVATE_NETWORKS.addSubnet(network, bits)
}
PRIVATE_NETWORKS.addAddress('::1', 'ipv6')
PRIVATE_NETWORKS.addSubnet('fc00::', 7, 'ipv6')

/** Reads addresses and networks such as 10.0.0.0/8. Throws at one that can't be read. */
export function proxiesAt(places: string[]): BlockList {
  const proxies = new BlockList()
  for (const place of places) {
    const [address = '', bits = isIPv4(place) ? '32' : '128'] = place.split('/')
    if (!/^\d+$/.test(bits)) throw new Error(`“${place}” is no network.`)
    proxies.addSubnet(address, Number(bits), familyOf(address))
  }
  return proxies
}

const familyOf = (address: string) => (isIPv4(address) ? 'ipv4' : 'ipv6')
const isIn = (places: BlockList, address: string) => places.check(address, familyOf(address))

/**
 * A server that listens for IPv6 too may write 1.2.3.4 as ::ffff:1.2.3.4. All those would count as one IPv6 network.
 */
const withoutIpv6Prefix = (address: string) => address.replace(/^::ffff:(?=[\d.]+$)/i, '')

type ServerKind = Pick<House, 'embedded' | 'proxies'>
type RequestHead = Pick<Context, 'env' | 'req'>

/** The address that a request comes from. `isShared` is true when a proxy asks and doesn't say for whom. */
export function placeOf(house: ServerKind, c: RequestHead): { source: string; isShared: boolean } {
  const { incoming } = (c.env ?? {}) as Partial<HttpBindings>
  const caller = withoutIpv6Prefix(incoming?.socket.remoteAddress ?? '')
  const isProxy = !house.embedded && isIP(caller) && isIn(house.proxies ?? PRIVATE_NETWORKS, caller)
  if (!isProxy) return { source: caller, isShared: false }

  // Each proxy adds at the end by whom it was asked. What stands before the last proxy of ours may be invented.
  const forwardedFor = (c.req.header('x-forwarded-for') ?? '')
    .split(',')
    .map(address => withoutIpv6Prefix(address.trim()))
  const isOwnProxy = (address: string) =>
    house.proxies !== null && isIP(address) !== 0 && isIn(house.proxies, address)
  const source = forwardedFor.findLast(address => !isOwnProxy(address)) ?? ''
  return isIP(source) ? { source, isShared: false } : { source: caller, isShared: true }
}

export const sourceOf = (house: ServerKind, c: RequestHead): string => placeOf(house, c).source

/** The network of an address. With IPv6, one person may have many addresses, whose first half is the same. */
export function networkOf(source: string): string {
  if (isIP(source) !== 6) return source
  // "::" stands for as many zeros as are missing.
  const [start = [], end = []] = source.split('::').map(part => part.split(':').filter(Boolean))
  const zeros = Array(Math.max(0, 8 - start.length - end.length)).fill('0')
  return [...start, ...zeros, ...end].slice(0, 4).join(':')
}

/** Writes a line that the server's operator reads, and programs that shut out whoever guesses passwords. */
export function logForOperator(house: Pick<House, 'embedded'>, source: string, text: string): void {
  if (!house.embedded) console.log(`${new Date().toISOString()} ${text}, from ${source || 'here'}`)
}
