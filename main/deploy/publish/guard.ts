// Nginx Proxy Manager takes an address's access list away while it asks for a certificate, and whoever has asked puts it back. When the
// application has ended before that, a line in the address's settings tells whoever looks at it next, on any computer.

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

/** So long a request may go on when nobody listens any more. The list is gone once more at its end. */
export const UNHEARD_S = 240
const LOOK_S = 5
const AGAIN_MS = 300_000

/** Quitting doesn't wait for the pause: the next start goes on. */
const pause = (ms: number) => wait(ms, undefined, { ref: false })

/** Addresses that this process looks after already. */
const looksAfter = new Set<string>()

/** For a request that is made here: nothing else may come in between. */
export async function whileAsking<T>(hostname: string, work: () => Promise<T>): Promise<T> {
  looksAfter.add(hostname)
  try {
    return await work()
  } finally {
    looksAfter.delete(hostname)
  }
}

/** Ends at once for all that nobody has left open. */
export async function guard(session: ProxySession, host: ProxyHost, secondMs = 1000): Promise<void> {
  const { id, domain_names, certificate_id, enabled } = host
  const [hostname = ''] = domain_names
  const asked = askedAt(host.advanced_config)
  if (!asked || !enabled || looksAfter.has(hostname)) return
  await whileAsking(hostname, async () => {
    const end = asked + UNHEARD_S * secondMs
    const place = { hostname, tls: certificate_id > 0 }
    while (Date.now() < end) {
      // As long as the request goes on, the name isn't the product's, and taking it back would have the request fail.
      const isBack = typeof (await markAtProxy(place)) === 'string'
      if (isBack && (await asksForPassword(place)) === false) await rewriteProxyHost(session, id)
      await pause(LOOK_S * secondMs)
    }
    // Somebody may have deployed meanwhile.
    const now = await findProxyHost(session, hostname)
    if (!now?.enabled || askedAt(now.advanced_config) !== asked) return
    await restoreProxyHost(session, { id, advanced_config: withoutAsked(now.advanced_config) }, false)
  })
}

/** Once, at start-up. */
export async function guardAddresses(secondMs?: number): Promise<void> {
  const login = await readProxyLogin()
  if (!login) return
  const look = async () => {
    const session = await signIn(login)
    const hosts = await listProxyHosts(session)
    await Promise.all(hosts.map(host => guard(session, host, secondMs)))
  }
  await retry(look, { afterError: () => AGAIN_MS, sleep: pause })
}
