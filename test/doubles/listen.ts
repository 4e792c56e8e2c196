// How doubles of web services are served: each has a server of its own on loopback.

import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'

/** Answers the port. 0 stands for any that is free. */
export async function listen(server: Server, port = 0): Promise<number> {
  // A server that closes idle connections after a while also closes one on which a slow client is just sending a
  // request.
  server.keepAliveTimeout = 0
  await new Promise<void>((resolve, reject) =>
    server.once('error', reject).listen(port, '127.0.0.1', resolve),
  )
  return (server.address() as AddressInfo).port
}

/** Doesn't wait for answers that are still being given: their connections end, too. */
export const closeServer = (server: Pick<Server, 'close' | 'closeAllConnections'>) =>
  new Promise<void>(resolve => {
    server.close(() => resolve())
    server.closeAllConnections()
  })

/** Serves whatever answers requests as `fetch` gives them, such as `app.fetch` of a Hono application. */
export async function serve(answer: Parameters<typeof getRequestListener>[0]) {
  const server = createServer(getRequestListener(answer))
  return { url: `http://127.0.0.1:${await listen(server)}`, close: () => closeServer(server) }
}
