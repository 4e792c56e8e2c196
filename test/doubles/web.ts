// One loopback server for all outside web services of a test, each below a path of its own, as /github-api/user. Here
// is only what finds the service and logs what none answers; how a service behaves is in its own file.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from './listen'
import { recordCall } from './log'

/** `path` is what follows the service's own part: "/user?page=2". Whoever doesn't know it answers nothing. */
export type Serve = (request: IncomingMessage, response: ServerResponse, path: string) => unknown

export interface WebDoubles {
  /** Where a service answers: `address('github')`. */
  address(service: string): string
  close(): Promise<void>
}

/** `services` maps the first part of a path to what answers below it. Whatever nobody answers is logged and refused. */
export async function startWebDoubles(
  log: string,
  services: Record<string, Serve> = {},
): Promise<WebDoubles> {
  const server = createServer(async (request, response) => {
    const [, service = '', rest = ''] = /^\/([^/?]*)(.*)$/.exec(request.url ?? '') ?? []
    const serve = services[service]
    const call = `${request.method} ${rest}`
    try {
      if (serve) await serve(request, response, rest || '/')
    } catch (error) {
      recordCall(log, { double: service, call, failure: String(error) })
      if (!response.headersSent) response.writeHead(500)
      response.end()
      return
    }
    if (serve && response.headersSent) return

    recordCall(log, { double: service, call, unknown: true })
    response.writeHead(404, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ message: 'Not Found' }))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return {
    address: service => `http://127.0.0.1:${port}/${service}`,
    close: () => closeServer(server),
  }
}
