// What visitors of the sites get: the target's answer, or the proxy's own where there is none.

import { request as ask, type IncomingMessage, type ServerResponse } from 'node:http'
import type { ProxyHost } from './admin'

export function forward(
  hosts: readonly ProxyHost[],
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const name = (request.headers.host ?? '').replace(/:\d+$/, '').toLowerCase()
  const host = hosts.find(({ domain_names, enabled }) => enabled && domain_names.includes(name))
  const refuse = (status: number, text: string) => {
    if (response.headersSent) response.destroy()
    else response.writeHead(status, { 'content-type': 'text/plain' }).end(text)
  }
  if (!host) {
    refuse(404, `No site has the name ${name}.`)
    return
  }
  const { method, url, headers } = request
  const passed = ask({
    host: host.forward_host,
    port: host.forward_port,
    method,
    path: url,
    headers: { ...headers, 'x-forwarded-host': headers.host, 'x-forwarded-proto': 'http' },
    agent: false,
  })
  passed.on('error', () => refuse(502, 'Bad Gateway'))
  passed.on('response', answer => {
    response.writeHead(answer.statusCode!, answer.headers)
    answer.on('error', () => response.destroy())
    answer.pipe(response)
  })
  response.on('close', () => passed.destroy())
  request.pipe(passed)
}
