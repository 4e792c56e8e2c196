// Why a WebSocket never came to be: it doesn't tell, so the same address is asked again without one.

import { randomBytes } from 'node:crypto'
import { request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'
import { statusMayPass } from '../../core/may-pass'
import { within } from '../../core/time-limit'

const PROBE_TIMEOUT_MS = 10_000

export type UpgradeVerdict =
  /** Trouble that will pass. */
  'retry' | 'auth' | 'refused' | 'disabled' | 'unsupported'

export function verdictOf(status: number | null): UpgradeVerdict {
  if (status === 503) return 'disabled'
  if (status === 401) return 'auth'
  if (status === null || status === 101 || statusMayPass(status)) return 'retry'
  return status === 403 ? 'refused' : 'unsupported'
}

/** The status of the answer; null when there is none. */
export function probeUpgrade(address: string, headers: Record<string, string> = {}): Promise<number | null> {
  if (!URL.canParse(address)) return Promise.resolve(null)
  const { protocol, hostname, port, pathname, search } = new URL(address)
  const secure = protocol === 'wss:' || protocol === 'https:'
  return new Promise(resolve => {
    const request = (secure ? secureRequest : plainRequest)({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: port || (secure ? 443 : 80),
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
