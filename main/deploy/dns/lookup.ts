// Where names lead, as the whole world sees it: the public servers hear of a new record before this computer's own, which
// may have remembered for an hour that there was none.

import { lookup } from 'node:dns'
import { Resolver, lookup as systemLookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { config } from '../../core/config'
import type { StepContext } from '../steps/records'

/** Null when there are none. Where the public servers can't be asked, this computer's own have to do. */
export async function resolveName(hostname: string): Promise<string[] | null> {
  const resolver = publicResolver()
  let isAnswered = resolver !== null
  const noted = ({ code }: NodeJS.ErrnoException) => {
    isAnswered &&= code === 'ENOTFOUND' || code === 'ENODATA'
    return []
  }
  const found = resolver
    ? await Promise.all([resolver.resolve4(hostname).catch(noted), resolver.resolve6(hostname).catch(noted)])
    : []
  const addresses = [...new Set(found.flat())]
  if (!addresses.length && !isAnswered) {
    for (const { address } of await systemLookup(hostname, { all: true }).catch(none)) addresses.push(address)
  }
  return addresses.length ? addresses : null
}

const none = () => []

/** For requests to a name whose record is new. What only this computer's own servers know is asked of them. */
export const publicLookup: LookupFunction = (hostname, options, callback) => {
  const resolving = publicResolver()?.resolve4(hostname).catch(none) ?? Promise.resolve([])
  void resolving.then(addresses => {
    if (addresses[0]) answer(addresses, options, callback)
    else lookup(hostname, options, callback)
  })
}

function answer(
  addresses: readonly string[],
  { all }: Parameters<LookupFunction>[1],
  callback: Parameters<LookupFunction>[2],
): void {
  const found = addresses.map(address => ({ address, family: isIP(address) }))
  const [first = { address: '', family: 0 }] = found
  if (all) callback(null, found)
  else callback(null, first.address, first.family)
}

/**
 * For the name of an environment that led elsewhere before its deployment. Others remember that for some minutes, and what
 * answers there would pass for the new version. Null: the name can be looked up as any other.
 */
export async function movedLookup({
  plan,
  add,
}: Pick<StepContext, 'plan' | 'add'>): Promise<LookupFunction | null> {
  const { hostname, changes } = plan
  const moves = changes.flatMap(change => (change.kind === 'dns' && change.name === hostname ? change : []))
  const before = moves[0]?.before
  const now = moves.at(-1)?.now
  if (!before || !now || before.proxied) return null
  const [known, old, own] = await Promise.all([
    resolveName(hostname),
    addressesOf(before.content),
    now.proxied ? [] : addressesOf(now.content),
  ])
  const leadsTo = (addresses: readonly string[]) => addresses.some(address => known?.includes(address))
  if (!leadsTo(old) || leadsTo(own)) return null
  const where = `${hostname} still leads some visitors to ${before.content}`
  if (!own.length) {
    add(`${where}: what answers may be what was there before.`, 'warn')
    return null
  }
  add(`${where}: asking ${now.content}, and opening no browser, which may go there too.`)
  return (name, options, callback) =>
    name === hostname ? answer(own, options, callback) : publicLookup(name, options, callback)
}

/** The addresses that a record leads to. */
export const addressesOf = async (content: string): Promise<string[]> =>
  isIP(content) ? [content] : ((await resolveName(content)) ?? [])

function publicResolver(): Resolver | null {
  const { dnsServers } = config()
  if (!dnsServers.length) return null
  // Where nobody may ask them, each has to be waited for before a request can begin.
  const resolver = new Resolver({ timeout: 2000, tries: 1 })
  resolver.setServers(dnsServers)
  return resolver
}
