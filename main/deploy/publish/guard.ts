// Nginx Proxy Manager takes an address's access list away while it asks for a certificate, and whoever has asked puts it back.
// When the application has ended before that, a line in the address's settings tells whoever looks at it next, on any computer.

import { setTimeout as wait } from 'node:timers/promises'
import {
  askedAt,
  findProxyHost,
  listProxyHosts,
  type ProxyHost,
  type ProxySession,
  readProxyLogin,
  restoreProxyHost,
  rewriteProxyHost,
  signIn,
  withoutAsked,
} from '../../connectors'
import { retry } from '../../core/retry'
import { asksForPassword, markAtProxy } from '../checks/served'

/**
 * How many seconds the proxy may go on with a request whose answer nobody waits for. When it ends, the list is gone once more.
 */
export const UNHEARD_S = 240
/** Seconds between two looks at an address. */
const LOOK_S = 5
/** The pause after which a proxy that doesn't answer is asked again. */
const AGAIN_MS = 300_000

/** Quitting doesn't wait for the end of the pause: the next start of the application goes on. */
const pause = (ms: number) => wait(ms, undefined, { ref: false })

/** Addresses that this process looks after already. */
const guardedNames = new Set<string>()

/**
 * Asks for a certificate in `work`, or puts an address in order after that. Meanwhile this process leaves the address alone
 * otherwise.
 */
export async function whileAsking<T>(hostname: string, work: () => Promise<T>): Promise<T> {
  guardedNames.add(hostname)
  try {
    return await work()
  } finally {
    guardedNames.delete(hostname)
  }
}

/**
 * Puts an address's access list back after a request for a certificate that somebody else has made, until that request can't go
 * on any more. Ends at once when there was none. `secondMs` is how long a second takes, which tests shorten.
 */
export async function guardAddress(session: ProxySession, host: ProxyHost, secondMs = 1000): Promise<void> {
  const { id, domain_names, certificate_id, enabled } = host
  const [hostname = ''] = domain_names
  const requestTime = askedAt(host.advanced_config)
  if (!requestTime || !enabled || guardedNames.has(hostname)) return

  await whileAsking(hostname, async () => {
    const deadline = requestTime + UNHEARD_S * secondMs
    const address = { hostname, tls: certificate_id > 0 }
    while (Date.now() < deadline) {
      // As long as the request goes on, the address doesn't lead to the product, and the proxy doesn't answer with the mark of its
      // version. Writing the address's settings anew would have the request fail then.
      const leadsToProduct = typeof (await markAtProxy(address)) === 'string'
      // When nobody is asked for a password, the access list may be gone.
      if (leadsToProduct && (await asksForPassword(address)) === false) await rewriteProxyHost(session, id)
      await pause(LOOK_S * secondMs)
    }

    // Somebody may have deployed meanwhile, and has put the address in order.
    const current = await findProxyHost(session, hostname)
    if (!current?.enabled || askedAt(current.advanced_config) !== requestTime) return
    // The request is over: the line about it can go, and the access list comes back with the new settings.
    const settings = withoutAsked(current.advanced_config)
    // Nobody here has heard how it ended, so no refusal of the certificate is noted down.
    await restoreProxyHost(session, { id, advanced_config: settings }, { isRefused: false })
  })
}

/** Looks after all addresses of the proxy. To be called once, at start-up. */
export async function guardAddresses(secondMs?: number): Promise<void> {
  const login = await readProxyLogin()
  if (!login) return
  const look = async () => {
    const session = await signIn(login)
    const hosts = await listProxyHosts(session)
    await Promise.all(hosts.map(host => guardAddress(session, host, secondMs)))
  }
  await retry(look, { afterError: () => AGAIN_MS, sleep: pause })
}
