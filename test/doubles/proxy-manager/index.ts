// Nginx Proxy Manager: its administration (`admin.ts`), and the sites that it forwards. It really forwards, over http:
// http://127.0.0.1:<port> passes each request on by its Host header, as nginx would with the host's settings
// (`nginx.ts`, `forward.ts`). Nothing answers over https, and no certificate is real.
//
//   const proxy = await startProxyManager()
//   onTestFinished(() => proxy.close())
//   writeSealed('nginx_proxy_manager', 'login', proxy.login) // as if the user had connected it
//   PLOVIN_TEST_PROXY_PORT = proxy.port                      // for addresses of sites over http
//
// A test may read and change `hosts`, `certificates`, `user` and the other fields at any time. What it changes in this
// way holds at once; what is changed through the administration takes as long as with the real one.

import { createServer, get } from 'node:http'
import { text } from 'node:stream/consumers'
import { getRequestListener } from '@hono/node-server'
import { closeServer, listen } from '../listen'
import { type Admin, adminFor, type ProxyManagerState } from './admin'
import { forward, GUEST } from './forward'
import { nginxFor } from './nginx'

export type { Certificate, ProxyHost, ProxyUser } from './admin'

export interface ProxyManagerDouble extends ProxyManagerState {
  /** For the administration. */
  login: { url: string; email: string; password: string }
  /** Where sites are reached, over http. */
  port: number
  /** The calls to the administration, in order: "PUT /api/nginx/proxy-hosts/1". */
  calls: string[]
  /** What such a call gets in place of its usual answer. */
  plan: Admin['plan']
  /** What a visitor of a site, or of a page there ("shop.example.com/sale"), gets: "200 hello" */
  visit(address: string): Promise<string>
  /** What a visitor gets who gives the password of the access lists. */
  visitAsGuest(address: string): Promise<string>
  close(): Promise<void>
}

const PASSWORD = 'forward-everything'

/** `port` is for the sites, where a test has to know it beforehand. 0 stands for any that is free. */
export async function startProxyManager({ port = 0 } = {}): Promise<ProxyManagerDouble> {
  const state: ProxyManagerState = {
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
    canIssueCertificates: true,
    issuingMs: 600,
    nginxError: null,
    takesEmail: false,
    behindCloudflare: false,
  }
  const nginx = nginxFor(state.hosts)
  const admin = adminFor(state, nginx, PASSWORD)
  const adminServer = createServer(getRequestListener(admin.app.fetch))
  const siteServer = createServer((request, response) => forward(nginx, request, response, state))
  const adminPort = await listen(adminServer)
  const sitePort = await listen(siteServer, port)

  const visit = (address: string, headers: Record<string, string> = {}) =>
    new Promise<string>((resolve, reject) => {
      const { host, pathname: path } = new URL(`http://${address}`)
      const options = {
        host: '127.0.0.1',
        port: sitePort,
        path,
        headers: { ...headers, host },
        agent: false,
      }
      get(options, async answer => resolve(`${answer.statusCode} ${(await text(answer)).trim()}`)).on(
        'error',
        reject,
      )
    })

  return Object.assign(state, {
    login: { url: `http://127.0.0.1:${adminPort}`, email: state.user.email, password: PASSWORD },
    port: sitePort,
    calls: admin.calls,
    plan: admin.plan,
    visit: (address: string) => visit(address),
    visitAsGuest: (address: string) => visit(address, { authorization: GUEST }),
    close: async () => void (await Promise.all([adminServer, siteServer].map(closeServer))),
  })
}
