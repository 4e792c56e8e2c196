// The API of the proxy manager's administration: signing in, proxy hosts, certificates, each with the real one's
// permissions and refusals. Redirections, streams, access lists and other users can't be managed here. What a change
// means for visitors is nginx's business (`nginx.ts`).

import { setTimeout as wait } from 'node:timers/promises'
import { type Context, Hono } from 'hono'
import { makePlans, type Plans } from '../plans'
import type { Nginx } from './nginx'

export type Permission = 'manage' | 'view' | 'hidden'

export interface ProxyUser {
  name: string
  email: string
  admin: boolean
  disabled: boolean
  /** A password alone doesn't let the user in. */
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
  /** 0 when it has none. */
  certificate_id: number
  ssl_forced: boolean
  http2_support: boolean
  enabled: boolean
  /** 0 or nothing when everybody is let in. */
  access_list_id?: number
  /** In nginx's own language. */
  advanced_config?: string
  /** Paths that lead elsewhere. */
  locations?:
    | (Pick<ProxyHost, 'forward_scheme' | 'forward_host' | 'forward_port'> & { path: string })[]
    | null
  /** Without one, the host belongs to the user who signs in here. */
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

/** A test may read and change all of it at any time. */
export interface ProxyManagerState {
  /** The only one. */
  user: ProxyUser
  hosts: ProxyHost[]
  certificates: Certificate[]
  /** False: Let's Encrypt doesn't reach the names, so it issues no certificates. */
  canIssueCertificates: boolean
  /** How long a request for a certificate takes, also one that fails. */
  issuingMs: number
  /**
   * An error in nginx's own configuration, outside of the hosts' files. While there is one, it loads no changed host.
   */
  nginxError: string | null
  /** Releases before 2.13 want the account's e-mail address in requests for certificates. Newer ones refuse it. */
  takesEmail: boolean
  /** Visitors come through Cloudflare, which reaches this proxy over HTTP. */
  behindCloudflare: boolean
}

/**
 * A number is an HTTP status, with which the call is refused. 'silence': it is never answered. 'lose': it is carried
 * out, but the answer gets lost. 'cut': the connection breaks while it is still being carried out.
 */
type PlannedAnswer = number | 'silence' | 'lose' | 'cut'

export interface Admin {
  app: Hono<Bindings>
  /** "PUT /api/nginx/proxy-hosts/1", in order. */
  calls: string[]
  /** What such a call gets in place of its usual answer. */
  plan: Plans<PlannedAnswer>['plan']
}

type Bindings = { Bindings: { outgoing: import('node:http').ServerResponse } }
type App = Hono<Bindings>

const TOKEN = 'token-of-the-proxy-manager'
const DAY_MS = 86_400_000
/** When a connection breaks that is to be cut. */
const CUT_AFTER_MS = 100
const USER_ID = 1

/** Those that a host may be sent with: the real one refuses all others. */
const HOST_FIELDS = new Set([
  'domain_names',
  'forward_scheme',
  'forward_host',
  'forward_port',
  'certificate_id',
  'ssl_forced',
  'hsts_enabled',
  'hsts_subdomains',
  'http2_support',
  'block_exploits',
  'caching_enabled',
  'allow_websocket_upgrade',
  'access_list_id',
  'advanced_config',
  'enabled',
  'meta',
  'locations',
])

export function adminFor(state: ProxyManagerState, nginx: Nginx, password: string): Admin {
  const calls: string[] = []
  const plans = makePlans<PlannedAnswer>()
  const app: App = new Hono()

  app.use(async (c, next) => {
    const call = `${c.req.method} ${c.req.path}`
    calls.push(call)
    const planned = plans.take(call)
    if (planned === 'silence') return new Promise<never>(() => {})
    if (planned === 'cut') setTimeout(() => c.env.outgoing.destroy(), CUT_AFTER_MS)
    else if (planned && planned !== 'lose') return refuse(c, planned, 'As planned')
    await next()
    if (planned === 'lose') c.env.outgoing.destroy()
  })
  // Whoever signs in has no token yet, so these routes come first.
  addSignIn(app, state.user, password)
  addProxyHosts(app, state, nginx)
  addCertificates(app, state, nginx)
  return { app, calls, plan: plans.plan }
}

const refuse = (c: Context, code: number, message: string) =>
  c.json({ error: { code, message } }, code as 400)

function addSignIn(app: App, user: ProxyUser, password: string): void {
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
      id: USER_ID,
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
}

/** Who may only view something is refused every change of it. */
const checkPermission =
  (user: ProxyUser, area: 'proxyHosts' | 'certificates') => (c: Context, next: () => Promise<void>) => {
    const mayView = user[area] === 'view' && c.req.method === 'GET'
    if (user.admin || user[area] === 'manage' || mayView) return next()
    return Promise.resolve(refuse(c, 403, 'Permission Denied'))
  }

function addProxyHosts(app: App, state: ProxyManagerState, nginx: Nginx): void {
  const { user, hosts } = state
  const isVisible = ({ owner_user_id = USER_ID }: ProxyHost) =>
    user.admin || user.visibility === 'all' || owner_user_id === USER_ID
  const hostOf = (c: Context) => hosts.find(host => String(host.id) === c.req.param('id') && isVisible(host))
  const hasUnknownField = (body: object) => Object.keys(body).some(field => !HOST_FIELDS.has(field))

  /** The database has the changed host by now, and keeps it, whatever nginx says to it. */
  const configure = (c: Context, host: ProxyHost, answer: object, status = 200) => {
    if (state.nginxError) return refuse(c, 500, 'Internal Error')
    if (host.enabled) nginx.configure(host)
    return c.json(answer, status as 200)
  }

  app.use('/api/nginx/proxy-hosts/*', checkPermission(user, 'proxyHosts'))
  app.get('/api/nginx/proxy-hosts', c => c.json(hosts.filter(isVisible)))

  app.post('/api/nginx/proxy-hosts', async c => {
    const wanted = (await c.req.json()) as ProxyHost
    if (hasUnknownField(wanted)) return refuse(c, 400, 'data must NOT have additional properties')
    const takenName = wanted.domain_names.find(name => hosts.some(host => host.domain_names.includes(name)))
    if (takenName) return refuse(c, 400, `${takenName} is already in use`)

    const host = { ...wanted, id: nextId(hosts), enabled: true, owner_user_id: USER_ID }
    return nginx.change(() => {
      hosts.push(host)
      // A copy: the answer shows the host as it was before nginx has tried it.
      return configure(c, host, { ...host }, 201)
    })
  })

  app.put('/api/nginx/proxy-hosts/:id', async c => {
    const host = hostOf(c)
    const changes = await c.req.json()
    if (!host) return refuse(c, 404, 'Not Found')
    if (hasUnknownField(changes)) return refuse(c, 400, 'data must NOT have additional properties')
    return nginx.change(() => configure(c, Object.assign(host, changes), host))
  })

  app.post('/api/nginx/proxy-hosts/:id/:state{enable|disable}', c => {
    const host = hostOf(c)
    const enabled = c.req.param('state') === 'enable'
    if (!host) return refuse(c, 404, 'Not Found')
    if (host.enabled === enabled) return refuse(c, 400, `Host is already ${enabled ? 'enabled' : 'disabled'}`)
    nginx.change(() => {
      host.enabled = enabled
      // The real one forgets the access list here.
      if (enabled) nginx.configure(host, { hasAccessList: false })
      else nginx.remove(host)
    })
    return c.json(true)
  })
}

function addCertificates(app: App, state: ProxyManagerState, nginx: Nginx): void {
  const { user, hosts, certificates } = state
  app.use('/api/nginx/certificates/*', checkPermission(user, 'certificates'))
  app.get('/api/nginx/certificates', c => c.json(certificates))

  app.post('/api/nginx/certificates', async c => {
    const { nice_name, domain_names, meta } = await c.req.json()
    if (!state.takesEmail && 'letsencrypt_email' in meta) {
      return refuse(c, 400, 'data/meta must NOT have additional properties')
    }

    // While Let's Encrypt looks at the names, their hosts don't answer visitors.
    const pausedHosts = hosts.filter(
      host => host.enabled && host.domain_names.some(name => domain_names.includes(name)),
    )
    nginx.change(() => nginx.pause(pausedHosts, domain_names))
    await wait(state.issuingMs)
    nginx.change(() => {
      // The real one forgets the access lists here.
      for (const host of pausedHosts) nginx.configure(host, { hasAccessList: false })
    })

    if (!state.canIssueCertificates) {
      const stack = ['CommandError: Saving debug log to /tmp/letsencrypt-log/letsencrypt.log', ...CERTBOT]
      const error = { message: 'Internal Error' }
      return c.json({ error, debug: { stack, previous: { code: 1, cmd: 'certbot certonly' } } }, 500)
    }
    const expires_on = new Date(Date.now() + 90 * DAY_MS).toISOString().slice(0, 19).replace('T', ' ')
    const certificate = { id: nextId(certificates), nice_name, domain_names, expires_on }
    certificates.push(certificate)
    return c.json(certificate, 201)
  })
}

/** What the program that asks Let's Encrypt prints when it fails. */
const CERTBOT = [
  'Some challenges have failed.',
  'Ask for help or search for solutions at https://community.letsencrypt.org.',
  '    at /app/lib/utils.js:16:13',
]

const nextId = (list: readonly { id: number }[]) => Math.max(0, ...list.map(({ id }) => id)) + 1
