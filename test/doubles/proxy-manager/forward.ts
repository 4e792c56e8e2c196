// What visitors of the sites get: the target's answer, or the proxy's own where there is none.

import { request as ask, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Location, Nginx, Site } from './nginx'

/** Whom the access lists let in. */
export const GUEST = `Basic ${btoa('guest:open sesame')}`

/** Under names that lead nowhere. */
const WELCOME = 'Congratulations! You’ve successfully started the Nginx Proxy Manager.'

export function forward(
  nginx: Nginx,
  request: IncomingMessage,
  response: ServerResponse,
  behindCloudflare = false,
): void {
  const { method, url = '/', headers } = request
  const answer = (status: number, text: string, more: Record<string, string> = {}) => {
    if (response.headersSent) response.destroy()
    else response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', ...more }).end(text)
  }
  const site = nginx.siteOf((headers.host ?? '').replace(/:\d+$/, '').toLowerCase())
  if (!site) {
    answer(200, WELCOME)
    return
  }
  if (behindCloudflare && site.isForced) {
    answer(301, 'Moved Permanently', { location: url, 'cf-ray': '8a1b2c3d4e5f-FRA' })
    return
  }
  const place = placeIn(site, url.replace(/\?.*/, ''))
  if (place?.answer) {
    answer(place.answer.status, place.answer.text, place.answer.headers)
    return
  }
  if ((place ?? site).isGuarded && headers.authorization !== GUEST) {
    answer(401, 'Authorization Required', { 'www-authenticate': 'Basic realm="Authorization required"' })
    return
  }
  const { host, port } = place?.target ?? site.target
  const passed = ask({
    host,
    port,
    method,
    path: url,
    agent: false,
    headers: { ...headers, 'x-forwarded-host': headers.host, 'x-forwarded-proto': 'http' },
  })
  passed.on('error', () => answer(502, 'Bad Gateway'))
  passed.on('response', answer => {
    response.writeHead(answer.statusCode!, answer.headers)
    answer.on('error', () => response.destroy())
    answer.pipe(response)
  })
  response.on('close', () => passed.destroy())
  request.pipe(passed)
}

/** The longest that fits; one for this very page comes first. */
const placeIn = ({ locations }: Site, path: string): Location | undefined =>
  locations.find(one => one.isExact && one.path === path) ??
  locations
    .filter(one => !one.isExact && path.startsWith(one.path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
