export interface ProxyTarget {
  forwardHost: string
  forwardPort: number
  /** What stood there before may be reached by HTTPS; versions aren't. */
  forwardScheme?: 'http' | 'https'
}

/**
 * What stood there before a deployment has changed it. `now` is what the deployment makes of it: whatever else stands
 * there by the time that it is put back is somebody else's.
 */
export type Change =
  /** The version that answered was stopped, since the next one needs its port. */
  | { kind: 'container'; name: string }
  /** A version was started that doesn't work beside others: it is stopped again. */
  | { kind: 'started'; name: string }
  /** The services that all versions of a product share were started as the new one needs them. */
  | { kind: 'stack'; name: string }
  /** The address was pointed elsewhere. Null: it led nowhere. */
  | { kind: 'proxy'; name: string; before: ProxyTarget | null; now: ProxyTarget }
  /** Null: there was no such record. */
  | { kind: 'dns'; name: string; before: KeptRecord | null; now: DnsRecord }
  /** The address led to another of Vercel's deployments, by their ids. Null: it led to none. */
  | { kind: 'alias'; name: string; before: string | null; now: string }

export interface Undone {
  kind: Change['kind']
  /** The container's or the address's. */
  name: string
  /** What is there again. Null: nothing was there before, and what was made stays. */
  to: string | null
  error: string | null
}

export interface DnsRecord {
  type: 'A' | 'AAAA' | 'CNAME'
  /** Where the name leads. */
  content: string
  /** Visitors reach Cloudflare first. */
  proxied: boolean
}

/** With what else the user has set there. */
export interface KeptRecord extends DnsRecord {
  /** In seconds; 1: Cloudflare's own choice. */
  ttl?: number
  comment?: string | null
}
