// Finds out why the server has refused a WebSocket. The WebSocket itself doesn't tell, so the same address is asked again with a plain
// request.

import { randomBytes } from 'node:crypto'
import { request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'
import { statusMayPass } from '../../core/may-pass'
import { within } from '../../core/time-limit'

const PROBE_TIMEOUT_MS = 10_000

export type UpgradeVerdict =
  /** The problem may pass by itself. */
  | 'retry'
  /** The sign-in isn't accepted. */
  | 'auth'
  /** The user may not do this. */
  | 'refused'
  /** Remote support is turned off on the server. */
  | 'disabled'
  /** The server doesn't know remote support. */
  | 'unsupported'

export function verdictOf(status: number | null): UpgradeVerdict {
  if (status === 503) return 'disabled'
  if (status === 401) return 'auth'
  if (status === null || status === 101 || statusMayPass(status)) return 'retry'
  return status === 403 ? 'refused' : 'unsupported'
}

/** The HTTP status with which the server answers. Null when it doesn't answer. */
export function probeUpgrade(address: string, headers: Record<string, string> = {}): Promise<number | null> {
  if (!URL.canParse(address)) return Promise.resolve(null)
  const { protocol, hostname, port, pathname, search } = new URL(address)
  const isSecure = protocol === 'wss:' || protocol === 'https:'
  const sendRequest = isSecure ? secureRequest : plainRequest
  return new Promise(resolve => {
    const request = sendRequest({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: port || (isSecure ? 443 : 80),
      path: pathname + search,
      agent: false,
      signal: within(PROBE_TIMEOUT_MS),
      headers: {
        Connection: 'Upgrade',
        Upgrade: 'websocket',
        'Sec-WebSocket-Version': '13',
        'Sec-WebSocket-Key': randomBytes(16).toString('base64'),
        ...headers,
      },
    })
    request.on('response', response => {
      resolve(response.statusCode ?? null)
      response.resume()
      request.destroy()
    })
    request.on('upgrade', (_, socket) => {
      resolve(101)
      socket.destroy()
    })
    request.on('error', () => resolve(null))
    request.end()
  })
}
