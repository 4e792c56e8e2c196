// Asks the proxy itself for an address, wherever that address leads in the DNS: does it get through to the product?

import * as http from 'node:http'
import * as https from 'node:https'
import { isIP } from 'node:net'
import { config } from '../../core/config'

type ProxyProbe =
  /** What is behind the proxy has answered. */
  | { kind: 'reached'; status: number; headers: http.IncomingHttpHeaders }
  /** The proxy is there, but what is behind it doesn't answer. A null status: the proxy says nothing at all. */
  | { kind: 'blocked'; status: number | null }
  /** The proxy can't be asked from here. */
  | { kind: 'unknown'; error: string }

interface Options {
  tls: boolean
  path?: string
  timeoutMs?: number
  signal?: AbortSignal
}

const TIMEOUT_MS = 15_000
/** The statuses that a proxy answers with for a server that it doesn't reach. */
const NOT_REACHED = [502, 504]

/** Never throws. `proxy` is the proxy's name or IP address, and `hostname` the address that it is asked for. */
export function probeThroughProxy(
  proxy: string,
  hostname: string,
  { tls, path = '/', timeoutMs = TIMEOUT_MS, signal }: Options,
): Promise<ProxyProbe> {
  const { testMode, testProxyPort } = config()
  // A test's proxy speaks no TLS, but port 443 of this machine may be anybody's.
  const port = (testMode && testProxyPort) || (tls ? 443 : 80)
  return new Promise(resolve => {
    let isConnected = false
    const request = (tls ? https : http).get({
      host: proxy.replace(/^\[|\]$/g, ''),
      port,
      path,
      agent: false,
      signal,
      headers: { host: hostname, 'user-agent': 'Plovin Arbenza (route check)', accept: '*/*' },
      // The certificate may be the proxy's own, and nothing secret is sent.
      ...(tls && { rejectUnauthorized: false, ...(!isIP(hostname) && { servername: hostname }) }),
    })

    const settle = (result: ProxyProbe) => {
      clearTimeout(timer)
      resolve(result)
      request.destroy()
    }
    const withoutAnswer = (error: string): ProxyProbe =>
      isConnected ? { kind: 'blocked', status: null } : { kind: 'unknown', error }
    const timer = setTimeout(() => settle(withoutAnswer(`no connection in ${timeoutMs / 1000} s`)), timeoutMs)

    request.on('socket', socket => {
      socket.once(tls ? 'secureConnect' : 'connect', () => {
        isConnected = true
      })
    })
    request.on('response', ({ statusCode: status = 0, headers }) =>
      settle(
        NOT_REACHED.includes(status) ? { kind: 'blocked', status } : { kind: 'reached', status, headers },
      ),
    )
    request.on('error', ({ message }) =>
      settle(signal?.aborted ? { kind: 'unknown', error: 'canceled' } : withoutAnswer(message)),
    )
  })
}
