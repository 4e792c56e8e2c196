// Where names lead, as the whole world sees it: the public servers hear of a new record before this computer's own, which
// may have remembered for an hour that there was none.

import { lookup } from 'node:dns'
import { Resolver, lookup as systemLookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { config } from '../../core/config'
import type { StepContext } from '../steps/records'

/** The name's IP addresses; null when it has none. Where the public servers can't be asked, this computer's own have to do. */
export async function resolveName(hostname: string): Promise<string[] | null> {
  const resolver = publicResolver()
  /** The public servers have answered, if only that there is no such name. */
  let isAnswered = resolver !== null
  const withoutAddress = ({ code }: NodeJS.ErrnoException) => {
    isAnswered &&= code === 'ENOTFOUND' || code === 'ENODATA'
    return []
  }
  const answers = resolver
    ? await Promise.all([
        resolver.resolve4(hostname).catch(withoutAddress),
        resolver.resolve6(hostname).catch(withoutAddress),
      ])
    : []
  const addresses = [...new Set(answers.flat())]
  if (!addresses.length && !isAnswered) {
    for (const { address } of await systemLookup(hostname, { all: true }).catch(none)) addresses.push(address)
  }
  return addresses.length ? addresses : null
}

const none = () => []

/** For requests to a name whose record is new. Names that the public servers don't know are looked up as any other. */
export const publicLookup: LookupFunction = (hostname, options, callback) => {
  const resolving = publicResolver()?.resolve4(hostname).catch(none) ?? Promise.resolve([])
  void resolving.then(addresses => {
    if (addresses[0]) answer(addresses, options, callback)
    else lookup(hostname, options, callback)
  })
}

/** Calls a lookup's callback with the addresses, in the form that was asked for. */
function answer(
  addresses: readonly string[],
  { all }: Parameters<LookupFunction>[1],
  callback: Parameters<LookupFunction>[2],
): void {
  const entries = addresses.map(address => ({ address, family: isIP(address) }))
  const [first = { address: '', family: 0 }] = entries
  if (all) callback(null, entries)
  else callback(null, first.address, first.family)
}

/**
 * A lookup for an address that has led elsewhere before this deployment. Name servers remember that for some minutes, and what
 * answers there would pass for the new version: so the lookup answers where the new record leads. Null: the address can be looked
 * up as any other.
 */
export async function movedLookup({
  plan,
  add,
}: Pick<StepContext, 'plan' | 'add'>): Promise<LookupFunction | null> {
  const { hostname, changes } = plan
  const moves = changes.flatMap(change => (change.kind === 'dns' && change.name === hostname ? change : []))
  const oldRecord = moves[0]?.before
  const newRecord = moves.at(-1)?.now
  if (!oldRecord || !newRecord || oldRecord.proxied) return null

  const [currentAddresses, oldAddresses, newAddresses] = await Promise.all([
    resolveName(hostname),
    addressesOf(oldRecord.content),
    newRecord.proxied ? [] : addressesOf(newRecord.content),
  ])
  const leadsTo = (addresses: readonly string[]) =>
    addresses.some(address => currentAddresses?.includes(address))
  if (!leadsTo(oldAddresses) || leadsTo(newAddresses)) return null

  const problem = `${hostname} still leads some visitors to ${oldRecord.content}`
  if (!newAddresses.length) {
    add(`${problem}: what answers may be what was there before.`, 'warn')
    return null
  }
  add(`${problem}: asking ${newRecord.content}, and opening no browser, which may go there too.`)
  return (name, options, callback) =>
    name === hostname ? answer(newAddresses, options, callback) : publicLookup(name, options, callback)
}

/** The IP addresses that a record leads to. Its content is one itself, or a name. */
export const addressesOf = async (content: string): Promise<string[]> =>
  isIP(content) ? [content] : ((await resolveName(content)) ?? [])

/** Null: the configuration names no public servers. */
function publicResolver(): Resolver | null {
  const { dnsServers } = config()
  if (!dnsServers.length) return null
  // Short, since in some networks nobody may ask them, and each request waits for that to show.
  const resolver = new Resolver({ timeout: 2000, tries: 1 })
  resolver.setServers(dnsServers)
  return resolver
}
