// The nginx behind the administration. It goes by the configuration that was written for it, not by what the administration
// shows: a change takes half a second to be loaded, and for a moment old and new processes answer in turn.

import type { ProxyHost } from './admin'

export interface Site {
  names: string[]
  target: Target
  /** Who isn't on the list is asked for a password. */
  isGuarded: boolean
  /** Whoever comes over HTTP is sent on to HTTPS. */
  isForced?: boolean
  locations: Location[]
}

export interface Target {
  scheme: string
  host: string
  port: number
}

export interface Location {
  path: string
  isExact: boolean
  isGuarded: boolean
  target?: Target
  answer?: { status: number; text: string; headers: Record<string, string> }
}

export interface Nginx {
  /** What answers under a name at this moment. */
  siteOf(name: string): Site | undefined
  /** Writes a host's file, tries it, and has everything loaded. `isWhole`: false when its access list isn't at hand. */
  configure(host: ProxyHost, isWhole?: boolean): void
  /** Leaves these names to whoever asks for a certificate, until they are configured again. */
  lend(hosts: readonly ProxyHost[], names: string[]): void
  remove(host: ProxyHost): void
  /** Around the administration's own changes of its rows. Others are a test's, and hold at once. */
  change<T>(work: () => T): T
}

const LATE_MS = 500
const TURNS_MS = 100

export function nginxFor(hosts: readonly ProxyHost[]): Nginx {
  const files = new Map<number, Site>()
  const lent = new Map<number, Site>()
  let versions: { since: number; sites: Site[] }[] = [{ since: 0, sites: [] }]
  let known = '[]'
  let turn = 0

  const load = (lateMs: number) =>
    versions.push({ since: performance.now() + lateMs, sites: [...lent.values(), ...files.values()] })
  function settle(): void {
    const rows = JSON.stringify(hosts)
    if (rows === known) return
    known = rows
    files.clear()
    for (const host of hosts) {
      if (host.enabled) files.set(host.id, siteFor(host, true))
    }
    versions = []
    load(0)
  }
  function current(): Site[] {
    settle()
    const now = performance.now()
    const at = versions.findLastIndex(({ since }) => since <= now)
    const isTurning = at > 0 && now - versions[at]!.since < TURNS_MS && turn++ % 2 === 1
    return versions[isTurning ? at - 1 : Math.max(at, 0)]!.sites
  }

  return {
    change(work) {
      settle()
      const result = work()
      known = JSON.stringify(hosts)
      return result
    },
    siteOf: name => current().find(({ names }) => names.includes(name)),
    configure(host, isWhole = true) {
      lent.delete(host.id)
      const trouble = troubleWith(host)
      host.meta = { ...(host.meta as object), nginx_online: !trouble, nginx_err: trouble }
      if (trouble) files.delete(host.id)
      else files.set(host.id, siteFor(host, isWhole))
      load(LATE_MS)
    },
    lend(lenders, names) {
      const answer = { status: 404, text: 'Not Found', headers: {} }
      const locations = [{ path: '/', isExact: false, isGuarded: false, answer }]
      for (const { id } of lenders) {
        files.delete(id)
        lent.set(id, { names, target: { scheme: 'http', host: '', port: 0 }, isGuarded: false, locations })
      }
      load(0)
    },
    remove({ id }) {
      files.delete(id)
      load(LATE_MS)
    },
  }
}

function siteFor(host: ProxyHost, isWhole: boolean): Site {
  const isGuarded = isWhole && Boolean(host.access_list_id)
  const target = targetOf(host)
  const own = (host.locations ?? []).map(one => ({
    path: one.path,
    isExact: false,
    isGuarded,
    target: targetOf(one),
  }))
  const names = host.domain_names.map(name => name.toLowerCase())
  const isForced = host.ssl_forced && host.certificate_id > 0
  return { names, target, isGuarded, isForced, locations: [...advanced(host, target), ...own] }
}

const targetOf = (given: Pick<ProxyHost, 'forward_scheme' | 'forward_host' | 'forward_port'>): Target => ({
  scheme: given.forward_scheme,
  host: given.forward_host,
  port: given.forward_port,
})

// ── Advanced settings: as much of nginx's language as is needed here ─────────────────────────────────────────────────

const LOCATION = /location\s+(=\s*)?(\/\S*)\s*\{([^}]*)\}/g
const KNOWN =
  /^(?:add_header|return|proxy_pass|proxy_set_header|client_max_body_size|proxy_read_timeout|include|default_type)\s/

const statements = (text: string): string[] =>
  text
    .replace(/#.*$/gm, '')
    .split(';')
    .map(one => one.trim())
    .filter(Boolean)

function troubleWith({ id, advanced_config = '' }: ProxyHost): string | null {
  const blocks = [...advanced_config.matchAll(LOCATION)].map(([, , , body = '']) => body)
  const all = [advanced_config.replace(LOCATION, ''), ...blocks].flatMap(statements)
  const wrong = all.find(one => !KNOWN.test(`${one} `))
  if (!wrong) return null
  const where = `in /data/nginx/proxy_host/${id}.conf:45`
  return `nginx: [emerg] unknown directive "${wrong.split(/\s/)[0]}" ${where}\nnginx: configuration file /etc/nginx/nginx.conf test failed\n`
}

function advanced({ advanced_config = '' }: ProxyHost, target: Target): Location[] {
  return [...advanced_config.matchAll(LOCATION)].map(([, exact, path = '', body = '']) => {
    const place = { path, isExact: Boolean(exact), isGuarded: false }
    const headers: Record<string, string> = {}
    for (const one of statements(body)) {
      const [, name, value] = /^add_header\s+(\S+)\s+"?([^"]*?)"?(?:\s+always)?$/.exec(one) ?? []
      if (name) headers[name] = value!
    }
    const [, status, text = ''] = /\breturn\s+(\d+)(?:\s+"?([^";]*)"?)?/.exec(body) ?? []
    if (status) return { ...place, answer: { status: Number(status), text, headers } }
    const [, scheme, host, port] = /proxy_pass\s+(\w+):\/\/([\w.-]+):(\d+)/.exec(body) ?? []
    return { ...place, target: scheme ? { scheme, host: host!, port: Number(port) } : target }
  })
}
