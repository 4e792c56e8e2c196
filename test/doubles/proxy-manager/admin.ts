// The interface behind the administration: signing in, proxy hosts, certificates.

import { setTimeout as pause } from 'node:timers/promises'
import { type Context, Hono } from 'hono'
import { makePlans, type Plans } from '../plans'
import type { Nginx } from './nginx'

export type Permission = 'manage' | 'view' | 'hidden'

export interface ProxyUser {
  name: string
  email: string
  admin: boolean
  disabled: boolean
  twoFactor: boolean
  proxyHosts: Permission
  certificates: Permission
  /** 'user': only what it has made itself. */
  visibility: 'all' | 'user'
}

export interface ProxyHost {
  id: number
  domain_names: string[]
  forward_scheme: string
  forward_host: string
  forward_port: number
  certificate_id: number
  ssl_forced: boolean
  http2_support: boolean
  enabled: boolean
  access_list_id?: number
  advanced_config?: string
  locations?:
    | (Pick<ProxyHost, 'forward_scheme' | 'forward_host' | 'forward_port'> & { path: string })[]
    | null
  /** Without one it is this user's. */
  owner_user_id?: number
  [setting: string]: unknown
}

export interface Certificate {
  id: number
  nice_name: string
  domain_names: string[]
  /** "2027-03-01 10:00:00" */
  expires_on: string | null
}

export interface World {
  user: ProxyUser
  hosts: ProxyHost[]
  certificates: Certificate[]
  /** Whether Let's Encrypt reaches the names. */
  issues: boolean
  /** How long that takes. */
  issuingMs: number
  /** What nginx says about its configuration, but for the sites' own: nothing is loaded any more. */
  broken: string | null
  /** Requests for certificates name the account's e-mail, as releases before 2.13 want it. */
  takesEmail: boolean
  /** Visitors come through Cloudflare, which reaches this over HTTP. */
  behindCloudflare: boolean
}

/** 'lose': it is carried out, and its answer gets lost. 'cut': nobody hears of it any more while it still goes on. */
type Planned = number | 'silence' | 'lose' | 'cut'

export interface Admin {
  app: Hono<Bindings>
  calls: string[]
  plan: Plans<Planned>['plan']
}

type Bindings = { Bindings: { outgoing: import('node:http').ServerResponse } }

const TOKEN = 'token-of-the-proxy-manager'
const DAY_MS = 86_400_000
const CUT_MS = 100
const USER = 1

/** Whatever else is sent is refused. */
const FIELDS = new Set(
  [
    'domain_names forward_scheme forward_host forward_port certificate_id ssl_forced hsts_enabled hsts_subdomains',
    'http2_support block_exploits caching_enabled allow_websocket_upgrade access_list_id advanced_config enabled',
    'meta locations',
  ].flatMap(line => line.split(' ')),
)

export function adminOf(world: World, nginx: Nginx, password: string): Admin {
  const { user, hosts, certificates } = world
  const calls: string[] = []
  const plans = makePlans<Planned>()
  const app = new Hono<Bindings>()
  const refuse = (c: Context, code: number, message: string) =>
    c.json({ error: { code, message } }, code as 400)

  app.use(async (c, next) => {
    const call = `${c.req.method} ${c.req.path}`
    calls.push(call)
    const planned = plans.take(call)
    if (planned === 'silence') return new Promise<never>(() => {})
    if (planned === 'cut') setTimeout(() => c.env.outgoing.destroy(), CUT_MS)
    else if (planned && planned !== 'lose') return refuse(c, planned, 'As planned')
    await next()
    if (planned === 'lose') c.env.outgoing.destroy()
  })
  app.get('/api/', c => c.json({ status: 'OK', version: { major: 2, minor: 13, revision: 5 } }))
  app.post('/api/tokens', async c => {
    const { identity, secret } = await c.req.json()
    if (identity !== user.email || secret !== password) return refuse(c, 400, 'Invalid email or password')
    if (user.twoFactor) return c.json({ requires_2fa: true, challenge_token: 'challenge' })
    return c.json({ token: TOKEN, expires: new Date(Date.now() + DAY_MS).toISOString() })
  })

  app.use('/api/*', (c, next) =>
    c.req.header('authorization') === `Bearer ${TOKEN}`
      ? next()
      : Promise.resolve(refuse(c, 400, 'Token has expired')),
  )
  app.get('/api/users/me', c =>
    c.json({
      id: USER,
      name: user.name,
      email: user.email,
      is_disabled: user.disabled,
      roles: user.admin ? ['admin'] : [],
      permissions: {
        visibility: user.visibility,
        proxy_hosts: user.proxyHosts,
        certificates: user.certificates,
      },
    }),
  )

  const may = (permission: 'proxyHosts' | 'certificates') => (c: Context, next: () => Promise<void>) =>
    user.admin || user[permission] === 'manage' || (c.req.method === 'GET' && user[permission] === 'view')
      ? next()
      : Promise.resolve(refuse(c, 403, 'Permission Denied'))
  app.use('/api/nginx/proxy-hosts/*', may('proxyHosts'))
  app.use('/api/nginx/certificates/*', may('certificates'))

  const isSeen = ({ owner_user_id = USER }: ProxyHost) =>
    user.admin || user.visibility === 'all' || owner_user_id === USER
  const isUnknown = (body: object) => Object.keys(body).some(field => !FIELDS.has(field))
  /** The row is kept, whatever nginx says to it. */
  const configured = (c: Context, host: ProxyHost, answer: object, status = 200) => {
    if (!world.broken && host.enabled) nginx.configure(host)
    return world.broken ? refuse(c, 500, 'Internal Error') : c.json(answer, status as 200)
  }

  app.get('/api/nginx/proxy-hosts', c => c.json(hosts.filter(isSeen)))
  app.post('/api/nginx/proxy-hosts', async c => {
    const wanted = (await c.req.json()) as ProxyHost
    if (isUnknown(wanted)) return refuse(c, 400, 'data must NOT have additional properties')
    const taken = wanted.domain_names.find(name => hosts.some(host => host.domain_names.includes(name)))
    if (taken) return refuse(c, 400, `${taken} is already in use`)
    const host = { ...wanted, id: nextId(hosts), enabled: true, owner_user_id: USER }
    return nginx.change(() => {
      hosts.push(host)
      // The host is answered as it was before nginx has tried it.
      return configured(c, host, { ...host }, 201)
    })
  })
  const hostOf = (c: Context) => hosts.find(host => String(host.id) === c.req.param('id') && isSeen(host))
  app.put('/api/nginx/proxy-hosts/:id', async c => {
    const host = hostOf(c)
    const wanted = await c.req.json()
    if (!host) return refuse(c, 404, 'Not Found')
    if (isUnknown(wanted)) return refuse(c, 400, 'data must NOT have additional properties')
    return nginx.change(() => configured(c, Object.assign(host, wanted), host))
  })
  app.post('/api/nginx/proxy-hosts/:id/:state{enable|disable}', c => {
    const host = hostOf(c)
    const enabled = c.req.param('state') === 'enable'
    if (!host) return refuse(c, 404, 'Not Found')
    if (host.enabled === enabled) return refuse(c, 400, `Host is already ${enabled ? 'enabled' : 'disabled'}`)
    nginx.change(() => {
      host.enabled = enabled
      // The host comes back without its access list.
      if (enabled) nginx.configure(host, false)
      else nginx.remove(host)
    })
    return c.json(true)
  })

  app.get('/api/nginx/certificates', c => c.json(certificates))
  app.post('/api/nginx/certificates', async c => {
    const { nice_name, domain_names, meta } = await c.req.json()
    if (!world.takesEmail && 'letsencrypt_email' in meta) {
      return refuse(c, 400, 'data/meta must NOT have additional properties')
    }
    const lenders = hosts.filter(
      host => host.enabled && host.domain_names.some(one => domain_names.includes(one)),
    )
    nginx.change(() => nginx.lend(lenders, domain_names))
    await pause(world.issuingMs)
    // The hosts come back without their access lists.
    nginx.change(() => {
      for (const host of lenders) nginx.configure(host, false)
    })
    if (!world.issues) {
      const stack = ['CommandError: Saving debug log to /tmp/letsencrypt-log/letsencrypt.log', ...CERTBOT]
      const error = { message: 'Internal Error' }
      return c.json({ error, debug: { stack, previous: { code: 1, cmd: 'certbot certonly' } } }, 500)
    }
    const expires_on = new Date(Date.now() + 90 * DAY_MS).toISOString().slice(0, 19).replace('T', ' ')
    const certificate = { id: nextId(certificates), nice_name, domain_names, expires_on }
    certificates.push(certificate)
    return c.json(certificate, 201)
  })
  return { app, calls, plan: plans.plan }
}

const CERTBOT = [
  'Some challenges have failed.',
  'Ask for help or search for solutions at https://community.letsencrypt.org.',
  '    at /app/lib/utils.js:16:13',
]

const nextId = (list: readonly { id: number }[]) => Math.max(0, ...list.map(({ id }) => id)) + 1
