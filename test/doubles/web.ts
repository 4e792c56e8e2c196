// A loopback server that stands in for outside web services, each under a path of its own.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { recordCall } from './log'

export type Serve = (request: IncomingMessage, response: ServerResponse, path: string) => unknown

export interface WebDoubles {
  /** Where a service answers: `address('github')`. */
  address(service: string): string
  close(): Promise<void>
}

/** `services` maps a first path segment to what answers below it. Whatever nobody answers is logged and refused. */
export async function startWebDoubles(
  log: string,
  services: Record<string, Serve> = {},
): Promise<WebDoubles> {
  const server = createServer(async (request, response) => {
    const [, service = '', rest = ''] = /^\/([^/?]*)(.*)$/.exec(request.url ?? '') ?? []
    const serve = services[service]
    try {
      if (serve) await serve(request, response, rest || '/')
    } catch (error) {
      recordCall(log, { double: service, call: `${request.method} ${rest}`, failure: String(error) })
      if (!response.headersSent) response.writeHead(500)
      response.end()
      return
    }
    if (serve && response.headersSent) return
    recordCall(log, { double: service, call: `${request.method} ${rest}`, unknown: true })
    response.writeHead(404, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ message: 'Not Found' }))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return {
    address: service => `http://127.0.0.1:${port}/${service}`,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}
