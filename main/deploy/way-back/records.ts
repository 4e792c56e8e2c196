import type { DnsRecord, KeptRecord } from '../records'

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
