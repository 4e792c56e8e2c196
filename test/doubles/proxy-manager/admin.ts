// The interface behind the administration: signing in, proxy hosts, certificates.

import { type Context, Hono } from 'hono'
import { makePlans, type Plans } from '../plans'

export type Permission = 'manage' | 'view' | 'hidden'

export interface ProxyUser {
  name: string
  email: string
  admin: boolean
  disabled: boolean
  twoFactor: boolean
  proxyHosts: Permission
  certificates: Permission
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
  /** Requests for certificates name the account's e-mail, as releases before 2.13 want it. */
  takesEmail: boolean
}

/** 'lose': it is carried out, and its answer gets lost. */
type Planned = number | 'silence' | 'lose'

export interface Admin {
  app: Hono<Bindings>
  calls: string[]
  plan: Plans<Planned>['plan']
}

type Bindings = { Bindings: { outgoing: import('node:http').ServerResponse } }

const TOKEN = 'token-of-the-proxy-manager'
const DAY_MS = 86_400_000

export function adminOf(world: World, password: string): Admin {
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
    if (planned && planned !== 'lose') return refuse(c, planned, 'As planned')
    await next()
    if (planned === 'lose') c.env.outgoing.destroy()
  })
  app.get('/api/', c => c.json({ status: 'OK', version: { major: 2, minor: 13, revision: 5 } }))
  app.post('/api/tokens', async c => {
    const { identity, secret } = await c.req.json()
    if (identity !== user.email || secret !== password) return refuse(c, 401, 'Invalid email or password')
    if (user.twoFactor) return c.json({ requires_2fa: true, challenge_token: 'challenge' })
    return c.json({ token: TOKEN, expires: new Date(Date.now() + DAY_MS).toISOString() })
  })

  app.use('/api/*', (c, next) =>
    c.req.header('authorization') === `Bearer ${TOKEN}`
      ? next()
      : Promise.resolve(refuse(c, 401, 'Token has expired')),
  )
  app.get('/api/users/me', c =>
    c.json({
      id: 1,
      name: user.name,
      email: user.email,
      is_disabled: user.disabled,
      roles: user.admin ? ['admin'] : [],
      permissions: { proxy_hosts: user.proxyHosts, certificates: user.certificates },
    }),
  )

  const may = (permission: 'proxyHosts' | 'certificates') => (c: Context, next: () => Promise<void>) =>
    user.admin || user[permission] === 'manage' || (c.req.method === 'GET' && user[permission] === 'view')
      ? next()
      : Promise.resolve(refuse(c, 403, 'Permission Denied'))
  app.use('/api/nginx/proxy-hosts/*', may('proxyHosts'))
  app.use('/api/nginx/certificates/*', may('certificates'))

  app.get('/api/nginx/proxy-hosts', c => c.json(hosts))
  app.post('/api/nginx/proxy-hosts', async c => {
    const wanted = (await c.req.json()) as ProxyHost
    const taken = wanted.domain_names.find(name => hosts.some(host => host.domain_names.includes(name)))
    if (taken) return refuse(c, 400, `${taken} is already in use`)
    const host = { ...wanted, id: nextId(hosts), enabled: true }
    hosts.push(host)
    return c.json(host, 201)
  })
  const hostOf = (c: Context) => hosts.find(({ id }) => String(id) === c.req.param('id'))
  app.put('/api/nginx/proxy-hosts/:id', async c => {
    const host = hostOf(c)
    return host ? c.json(Object.assign(host, await c.req.json())) : refuse(c, 404, 'Not Found')
  })
  app.post('/api/nginx/proxy-hosts/:id/:state{enable|disable}', c => {
    const host = hostOf(c)
    const enabled = c.req.param('state') === 'enable'
    if (!host) return refuse(c, 404, 'Not Found')
    if (host.enabled === enabled) return refuse(c, 400, `Host is already ${enabled ? 'enabled' : 'disabled'}`)
    host.enabled = enabled
    return c.json(true)
  })

  app.get('/api/nginx/certificates', c => c.json(certificates))
  app.post('/api/nginx/certificates', async c => {
    const { nice_name, domain_names, meta } = await c.req.json()
    if (!world.takesEmail && 'letsencrypt_email' in meta)
      return refuse(c, 400, 'data/meta must NOT have additional properties')
    if (!world.issues) return refuse(c, 500, 'Internal Error')
    const expires_on = new Date(Date.now() + 90 * DAY_MS).toISOString().slice(0, 19).replace('T', ' ')
    const certificate = { id: nextId(certificates), nice_name, domain_names, expires_on }
    certificates.push(certificate)
    return c.json(certificate, 201)
  })
  return { app, calls, plan: plans.plan }
}

const nextId = (list: readonly { id: number }[]) => Math.max(0, ...list.map(({ id }) => id)) + 1
