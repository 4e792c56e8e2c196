// Where a double answers: a server of its own on loopback.

import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'

/** Without a port, any free one. */
export async function listen(server: Server, port = 0): Promise<number> {
  // A connection that ends by itself would take the next request of a slow client with it.
  server.keepAliveTimeout = 0
  await new Promise<void>((resolve, reject) =>
    server.once('error', reject).listen(port, '127.0.0.1', resolve),
  )
  return (server.address() as AddressInfo).port
}

export const closed = (server: Server) =>
  new Promise<void>(resolve => {
    server.close(() => resolve())
    server.closeAllConnections()
  })

/** An application that answers `fetch` requests, with its address and the way to end it. */
export async function serve(fetch: Parameters<typeof getRequestListener>[0]) {
  const server = createServer(getRequestListener(fetch))
  return { url: `http://127.0.0.1:${await listen(server)}`, close: () => closed(server) }
}
