// What a deployment has changed, as it is noted to be put back after a failure.

/** Where the proxy leads an address. */
export interface ProxyTarget {
  forwardHost: string
  forwardPort: number
  /** Undefined: HTTP. Versions never need another one, but what had the address before may. */
  forwardScheme?: 'http' | 'https'
}

/**
 * `before` is what was there before the deployment, and `now` what the deployment has made of it. When something else is there by
 * the time that it is put back, somebody else has changed it, and it stays.
 */
export type Change =
  /** The version that answered was stopped, since the next one needs its port. */
  | { kind: 'container'; name: string }
  /** A version was started that must not work beside the live one. Putting that back stops it. */
  | { kind: 'started'; name: string }
  /** The services that all versions of a product share were started as the new one needs them. */
  | { kind: 'stack'; name: string }
  /** The proxy leads the address elsewhere. Null: it led nowhere before. */
  | { kind: 'proxy'; name: string; before: ProxyTarget | null; now: ProxyTarget }
  /** The DNS record of a name was changed. Null: there was none. */
  | { kind: 'dns'; name: string; before: KeptRecord | null; now: DnsRecord }
  /** The address leads to another of Vercel's deployments, which are named by their ids. Null: it led to none before. */
  | { kind: 'alias'; name: string; before: string | null; now: string }

/** How it went to put a change back. */
export interface Undone {
  kind: Change['kind']
  /** The name of the container, the stack or the address. */
  name: string
  /**
   * What is there again. Null: there was nothing to put back, as when nothing was there before, and what the deployment has made stays. It
   * is also null when `error` says why it couldn't be put back.
   */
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

/** A record with everything that the user has set of it, so that it can be put back. */
export interface KeptRecord extends DnsRecord {
  /** How many seconds others may remember the record; 1 leaves that to Cloudflare. */
  ttl?: number
  comment?: string | null
}
