// The nginx behind the administration, which answers the visitors. As with the real one, what counts is the file that
// was written for each host, not what the administration shows: a change takes half a second to be loaded, and for a
// moment old and new processes answer in turn. Of nginx's own language it understands only what our application writes.

import type { ProxyHost } from './admin'

/** What nginx knows of a host. */
export interface Site {
  names: string[]
  target: Target
  /** Visitors have to give the password of an access list. */
  isGuarded: boolean
  /** Whoever comes over http is sent on to https. */
  forcesHttps?: boolean
  locations: Location[]
}

export interface Target {
  scheme: string
  host: string
  port: number
}

/** A path with an answer or a target of its own. */
export interface Location {
  path: string
  /** False: it also holds for all paths that begin so. */
  isExact: boolean
  isGuarded: boolean
  target?: Target
  answer?: { status: number; text: string; headers: Record<string, string> }
}

export interface Nginx {
  /** What answers under a name at this moment. */
  siteOf(name: string): Site | undefined
  /**
   * Writes a host's file, tries it, and loads everything. Without `hasAccessList`, the host's access list is missing in
   * the file, and everybody is let in.
   */
  configure(host: ProxyHost, options?: { hasAccessList: boolean }): void
  /** These hosts answer 404 under these names, until they are configured again. */
  pause(hosts: readonly ProxyHost[], names: string[]): void
  remove(host: ProxyHost): void
  /**
   * The administration changes hosts only within this. All other changes of the list are a test's: they need no file,
   * and hold at once.
   */
  change<T>(work: () => T): T
}

const LOADING_MS = 500
/** How long old and new processes answer in turn. */
const TURNS_MS = 100

/** `hosts`: the administration's own list, which changes. */
export function nginxFor(hosts: readonly ProxyHost[]): Nginx {
  /** By the hosts' ids. */
  const files = new Map<number, Site>()
  const pausedSites = new Map<number, Site>()
  /** What was loaded, the latest last, and from when on it answers. */
  let loads: { since: number; sites: Site[] }[] = [{ since: 0, sites: [] }]
  /** The list as it was when nginx last looked, as JSON: by this it notices the changes of a test. */
  let knownHosts = '[]'
  let requestsInTurns = 0

  const load = (delayMs: number) =>
    loads.push({ since: performance.now() + delayMs, sites: [...pausedSites.values(), ...files.values()] })

  function takeUpTestsChanges(): void {
    const currentHosts = JSON.stringify(hosts)
    if (currentHosts === knownHosts) return
    knownHosts = currentHosts
    files.clear()
    for (const host of hosts) {
      if (host.enabled) files.set(host.id, siteFor(host, { hasAccessList: true }))
    }
    loads = []
    load(0)
  }

  function currentSites(): Site[] {
    takeUpTestsChanges()
    const now = performance.now()
    const latest = loads.findLastIndex(({ since }) => since <= now)
    const isInTurns = latest > 0 && now - loads[latest]!.since < TURNS_MS
    const isOldOnesTurn = isInTurns && requestsInTurns++ % 2 === 1
    return loads[isOldOnesTurn ? latest - 1 : Math.max(latest, 0)]!.sites
  }

  return {
    siteOf: name => currentSites().find(({ names }) => names.includes(name)),

    configure(host, options = { hasAccessList: true }) {
      pausedSites.delete(host.id)
      const error = errorIn(host)
      host.meta = { ...(host.meta as object), nginx_online: !error, nginx_err: error }
      if (error) files.delete(host.id)
      else files.set(host.id, siteFor(host, options))
      load(LOADING_MS)
    },

    pause(pausedHosts, names) {
      const answer = { status: 404, text: 'Not Found', headers: {} }
      const locations = [{ path: '/', isExact: false, isGuarded: false, answer }]
      for (const { id } of pausedHosts) {
        files.delete(id)
        const target = { scheme: 'http', host: '', port: 0 }
        pausedSites.set(id, { names, target, isGuarded: false, locations })
      }
      load(0)
    },

    remove({ id }) {
      files.delete(id)
      load(LOADING_MS)
    },

    change(work) {
      takeUpTestsChanges()
      const result = work()
      knownHosts = JSON.stringify(hosts)
      return result
    },
  }
}

function siteFor(host: ProxyHost, { hasAccessList }: { hasAccessList: boolean }): Site {
  const isGuarded = hasAccessList && Boolean(host.access_list_id)
  const target = targetOf(host)
  const ownLocations = (host.locations ?? []).map(location => ({
    path: location.path,
    isExact: false,
    isGuarded,
    target: targetOf(location),
  }))
  return {
    names: host.domain_names.map(name => name.toLowerCase()),
    target,
    isGuarded,
    forcesHttps: host.ssl_forced && host.certificate_id > 0,
    locations: [...advancedLocations(host, target), ...ownLocations],
  }
}

const targetOf = (place: Pick<ProxyHost, 'forward_scheme' | 'forward_host' | 'forward_port'>): Target => ({
  scheme: place.forward_scheme,
  host: place.forward_host,
  port: place.forward_port,
})

// ── Advanced settings: as much of nginx's language as is needed here ─────────────────────────────────────────────────

/** "location = /health { … }": whether it is exact, its path, and what stands in it. */
const LOCATION = /location\s+(=\s*)?(\/\S*)\s*\{([^}]*)\}/g

const KNOWN_DIRECTIVE =
  /^(?:add_header|return|proxy_pass|proxy_set_header|client_max_body_size|proxy_read_timeout|include|default_type)\s/

const statementsIn = (text: string): string[] =>
  text
    .replace(/#.*$/gm, '')
    .split(';')
    .map(statement => statement.trim())
    .filter(Boolean)

/** What nginx says to the host's advanced settings; null when it takes them. */
function errorIn({ id, advanced_config = '' }: ProxyHost): string | null {
  const bodies = [...advanced_config.matchAll(LOCATION)].map(([, , , body = '']) => body)
  const statements = [advanced_config.replace(LOCATION, ''), ...bodies].flatMap(statementsIn)
  const unknown = statements.find(statement => !KNOWN_DIRECTIVE.test(`${statement} `))
  if (!unknown) return null
  const where = `in /data/nginx/proxy_host/${id}.conf:45`
  return `nginx: [emerg] unknown directive "${unknown.split(/\s/)[0]}" ${where}\nnginx: configuration file /etc/nginx/nginx.conf test failed\n`
}

/** A location that names no target leads to the host's own. */
function advancedLocations({ advanced_config = '' }: ProxyHost, hostTarget: Target): Location[] {
  return [...advanced_config.matchAll(LOCATION)].map(([, exact, path = '', body = '']) => {
    const location = { path, isExact: Boolean(exact), isGuarded: false }

    const headers: Record<string, string> = {}
    for (const statement of statementsIn(body)) {
      const [, name, value] = /^add_header\s+(\S+)\s+"?([^"]*?)"?(?:\s+always)?$/.exec(statement) ?? []
      if (name) headers[name] = value!
    }
    const [, status, text = ''] = /\breturn\s+(\d+)(?:\s+"?([^";]*)"?)?/.exec(body) ?? []
    if (status) return { ...location, answer: { status: Number(status), text, headers } }

    const [, scheme, host, port] = /proxy_pass\s+(\w+):\/\/([\w.-]+):(\d+)/.exec(body) ?? []
    return { ...location, target: scheme ? { scheme, host: host!, port: Number(port) } : hostTarget }
  })
}
