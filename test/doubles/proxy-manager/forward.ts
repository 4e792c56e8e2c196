// What visitors of the sites get: the target's real answer, or the proxy's own where there is none. Sites are reached
// over http alone; a certificate only shows when visitors come through Cloudflare.

import { type IncomingMessage, type ServerResponse, request as sendRequest } from 'node:http'
import type { Location, Nginx, Site } from './nginx'

/** The only visitor whom the access lists let in, as the header of a request. */
export const GUEST = `Basic ${btoa('guest:open sesame')}`

/** What visitors get under names that lead nowhere. */
const WELCOME = 'Congratulations! You’ve successfully started the Nginx Proxy Manager.'

/** Answers one request of a visitor. */
export function forward(
  nginx: Nginx,
  request: IncomingMessage,
  response: ServerResponse,
  { behindCloudflare }: { behindCloudflare: boolean },
): void {
  const { url = '/', headers } = request
  const answer = (status: number, text: string, more: Record<string, string> = {}) => {
    response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', ...more }).end(text)
  }

  const site = nginx.siteOf((headers.host ?? '').replace(/:\d+$/, '').toLowerCase())
  if (!site) {
    answer(200, WELCOME)
    return
  }
  if (behindCloudflare && site.forcesHttps) {
    // Cloudflare comes over http again and again, so this never ends.
    answer(301, 'Moved Permanently', { location: url, 'cf-ray': '8a1b2c3d4e5f-FRA' })
    return
  }

  const location = locationOf(site, url.replace(/\?.*/, ''))
  if (location?.answer) {
    answer(location.answer.status, location.answer.text, location.answer.headers)
    return
  }
  if ((location ?? site).isGuarded && headers.authorization !== GUEST) {
    answer(401, 'Authorization Required', { 'www-authenticate': 'Basic realm="Authorization required"' })
    return
  }
  passOn(request, response, location?.target ?? site.target)
}

function passOn(request: IncomingMessage, response: ServerResponse, { host, port }: Site['target']): void {
  const { method, url: path, headers } = request
  const passed = sendRequest({
    host,
    port,
    method,
    path,
    agent: false,
    headers: { ...headers, 'x-forwarded-host': headers.host, 'x-forwarded-proto': 'http' },
  })
  passed.on('error', () => {
    if (response.headersSent) response.destroy()
    else response.writeHead(502, { 'content-type': 'text/plain; charset=utf-8' }).end('Bad Gateway')
  })
  passed.on('response', answer => {
    response.writeHead(answer.statusCode!, answer.headers)
    answer.on('error', () => response.destroy())
    answer.pipe(response)
  })
  response.on('close', () => passed.destroy())
  request.pipe(passed)
}

/** A location for exactly this path goes before all others, then the longest one that the path begins with. */
const locationOf = ({ locations }: Site, path: string): Location | undefined =>
  locations.find(each => each.isExact && each.path === path) ??
  locations
    .filter(each => !each.isExact && path.startsWith(each.path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
