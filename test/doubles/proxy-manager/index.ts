// Nginx Proxy Manager on loopback. It really forwards: http://127.0.0.1:<port> passes each request on by its Host
// header.
//
//   const proxy = await startProxyManager()
//   onTestFinished(() => proxy.close())
//   writeSealed('nginx_proxy_manager', 'login', proxy.login) // as if the user had connected it
//   PLOVIN_TEST_PROXY_PORT = proxy.port                      // for addresses of sites over http
//
// A world's `hosts`, `certificates` and `user` may be read and changed at any time. What a test changes holds at once,
// what is changed through the interface as late as in the real one.

import { createServer, get } from 'node:http'
import { text } from 'node:stream/consumers'
import { getRequestListener } from '@hono/node-server'
import { closeServer, listen } from '../listen'
import { type Admin, adminOf, type World } from './admin'
import { forward, GUEST } from './forward'
import { nginxFor } from './nginx'

export type { Certificate, ProxyHost, ProxyUser } from './admin'

export interface ProxyManagerDouble extends World {
  login: { url: string; email: string; password: string }
  /** Where sites are reached, over http. */
  port: number
  /** "PUT /api/nginx/proxy-hosts/1", in order. */
  calls: string[]
  /** The next such call is answered with this status, or not at all. */
  plan: Admin['plan']
  /** What a visitor of this name, or of a page there ("shop.example.com/sale"), gets: "200 hello" */
  visit(address: string): Promise<string>
  /** The same with the password of the access lists. */
  visitAsGuest(address: string): Promise<string>
  close(): Promise<void>
}

const PASSWORD = 'forward-everything'

/** `port`: for sites, where a test must know it beforehand. */
export async function startProxyManager({ port = 0 } = {}): Promise<ProxyManagerDouble> {
  const world: World = {
    user: {
      name: 'Plovin',
      email: 'plovin@example.com',
      admin: false,
      disabled: false,
      twoFactor: false,
      proxyHosts: 'manage',
      certificates: 'manage',
      visibility: 'all',
    },
    hosts: [],
    certificates: [],
    issues: true,
    issuingMs: 600,
    broken: null,
    takesEmail: false,
    behindCloudflare: false,
  }
  const nginx = nginxFor(world.hosts)
  const admin = adminOf(world, nginx, PASSWORD)
  const interfaces = createServer(getRequestListener(admin.app.fetch))
  const sites = createServer((request, response) => forward(nginx, request, response, world.behindCloudflare))
  const at = await listen(interfaces)
  const sitesAt = await listen(sites, port)
  const visit = (address: string, more: Record<string, string> = {}) =>
    new Promise<string>((resolve, reject) => {
      const { host, pathname: path } = new URL(`http://${address}`)
      const options = { host: '127.0.0.1', port: sitesAt, path, headers: { ...more, host }, agent: false }
      get(options, async answer => resolve(`${answer.statusCode} ${(await text(answer)).trim()}`)).on(
        'error',
        reject,
      )
    })
  return Object.assign(world, {
    login: { url: `http://127.0.0.1:${at}`, email: world.user.email, password: PASSWORD },
    port: sitesAt,
    calls: admin.calls,
    plan: admin.plan,
    visit: (address: string) => visit(address),
    visitAsGuest: (address: string) => visit(address, { authorization: GUEST }),
    close: async () => void (await Promise.all([interfaces, sites].map(closeServer))),
  })
}
