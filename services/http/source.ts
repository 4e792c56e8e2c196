// Which computer a request comes from, for counting and for the log.

import { BlockList, isIP, isIPv4 } from 'node:net'
import type { HttpBindings } from '@hono/node-server'
import type { Context } from 'hono'
import type { House } from '../house'

/** Where a proxy may stand. Whoever asks from elsewhere can say what they like about where they come from. */
const NEAR = new BlockList()
for (const [network, bits] of [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  NEAR.addSubnet(network, bits)
}
NEAR.addAddress('::1', 'ipv6')
NEAR.addSubnet('fc00::', 7, 'ipv6')

/** From addresses and networks such as 10.0.0.0/8. Throws at one that can't be read. */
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

/** A server that listens for IPv6 too may write IPv4 addresses as such, which would all be in one network. */
const plain = (address: string) => address.replace(/^::ffff:(?=[\d.]+$)/i, '')

type Asked = [house: Pick<House, 'embedded' | 'proxies'>, c: Pick<Context, 'env' | 'req'>]

/** `isShared`: a proxy asks, and doesn't say for whom. */
export function placeOf(...[house, c]: Asked): { source: string; isShared: boolean } {
  const { incoming } = (c.env ?? {}) as Partial<HttpBindings>
  const caller = plain(incoming?.socket.remoteAddress ?? '')
  if (house.embedded || !isIP(caller) || !isIn(house.proxies ?? NEAR, caller)) {
    return { source: caller, isShared: false }
  }
  // Each proxy adds whom it was asked by, so only the last one is the word of ours. It may have been asked by another.
  const all = (c.req.header('x-forwarded-for') ?? '').split(',').map(address => plain(address.trim()))
  const told =
    all.findLast(address => !house.proxies || !isIP(address) || !isIn(house.proxies, address)) ?? ''
  return isIP(told) ? { source: told, isShared: false } : { source: caller, isShared: true }
}

export const sourceOf = (...asked: Asked): string => placeOf(...asked).source

/** What one person may have many addresses in: with IPv6, the first half names their network. */
export function networkOf(source: string): string {
  if (isIP(source) !== 6) return source
  const [before = [], after = []] = source.split('::').map(part => part.split(':').filter(Boolean))
  const between = Array(Math.max(0, 8 - before.length - after.length)).fill('0')
  return [...before, ...between, ...after].slice(0, 4).join(':')
}

/** Read by the operator, and by programs that keep out who guesses. */
export function logForOperator(house: Pick<House, 'embedded'>, source: string, text: string): void {
  if (!house.embedded) console.log(`${new Date().toISOString()} ${text}, from ${source || 'here'}`)
}
