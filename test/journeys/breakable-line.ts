// The way from one computer to the services, which breaks when a test says so.

import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import type { Addresses } from '../../services'

export async function breakableLine(addresses: Addresses) {
  const { origin, host } = new URL(addresses.PLOVIN_B2C_URL)
  let state: 'whole' | 'deaf' | 'cut' = 'whole'

  // The services promise to keep a connection: one that this end closed would take the next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (asked, reply) => {
    if (state === 'cut') return asked.socket.destroy()
    const { method, headers } = asked
    const passed = request(origin + asked.url, { method, headers: { ...headers, host } }, answer => {
      if (state !== 'whole') return asked.socket.destroy()
      reply.writeHead(answer.statusCode!, answer.headers)
      answer.pipe(reply)
    })
    passed.on('error', () => asked.socket.destroy())
    asked.pipe(passed)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const here = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return {
    /** For the computer at this end. */
    addresses: Object.fromEntries(
      Object.entries(addresses).map(([name, address]) => [name, String(address).replace(origin, here)]),
    ),
    /** What is sent still arrives. */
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
