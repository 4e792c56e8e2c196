// Where names lead, as the whole world sees it: the public servers hear of a new record before this computer's own, which
// may have remembered for an hour that there was none.

import { lookup } from 'node:dns'
import { Resolver, lookup as systemLookup } from 'node:dns/promises'
import type { LookupFunction } from 'node:net'
import { config } from '../../core/config'

/** Null when there are none. */
export async function resolveName(hostname: string): Promise<string[] | null> {
  const resolver = publicResolver()
  const found = resolver
    ? await Promise.all([resolver.resolve4(hostname).catch(none), resolver.resolve6(hostname).catch(none)])
    : [(await systemLookup(hostname, { all: true }).catch(none)).map(({ address }) => address)]
  const addresses = [...new Set(found.flat())]
  return addresses.length ? addresses : null
}

const none = () => []

/** For requests to a name whose record is new. What only this computer's own servers know is asked of them. */
export const publicLookup: LookupFunction = (hostname, options, callback) => {
  const resolving = publicResolver()?.resolve4(hostname).catch(none) ?? Promise.resolve([])
  void resolving.then(addresses => {
    const [first] = addresses
    if (!first) lookup(hostname, options, callback)
    else if (options.all)
      callback(
        null,
        addresses.map(address => ({ address, family: 4 })),
      )
    else callback(null, first, 4)
  })
}

function publicResolver(): Resolver | null {
  const { dnsServers } = config()
  if (!dnsServers.length) return null
  const resolver = new Resolver({ timeout: 4000, tries: 2 })
  resolver.setServers(dnsServers)
  return resolver
}
