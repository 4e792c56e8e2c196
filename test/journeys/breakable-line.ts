// The way from one computer to the services, which breaks when a test says so.

import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import type { Addresses } from '../../services'

/** Forwards all requests to the services, at addresses of its own. */
export async function breakableLine(addresses: Addresses) {
  const { origin, host } = new URL(addresses.PLOVIN_B2C_URL)
  /** `deaf`: requests arrive, and their answers are lost. */
  let state: 'whole' | 'deaf' | 'cut' = 'whole'

  // The services promise to keep a connection: one that this end closed would take the next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (incoming, reply) => {
    if (state === 'cut') return incoming.socket.destroy()
    const { method, headers } = incoming
    const forwarded = request(origin + incoming.url, { method, headers: { ...headers, host } }, answer => {
      if (state !== 'whole') return incoming.socket.destroy()
      reply.writeHead(answer.statusCode!, answer.headers)
      answer.pipe(reply)
    })
    forwarded.on('error', () => incoming.socket.destroy())
    incoming.pipe(forwarded)
  })

  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const ownOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })

  return {
    /** Where the computer at this end reaches the services. */
    addresses: Object.fromEntries(
      Object.entries(addresses).map(([name, address]) => [name, String(address).replace(origin, ownOrigin)]),
    ),
    /** What is sent still arrives, but its sender doesn't learn of it. */
    loseAnswers() {
      state = 'deaf'
    },
    cut() {
      state = 'cut'
    },
    mend() {
      state = 'whole'
    },
  }
}
