// The DNS records of deployed names, in the user's Cloudflare account. Cloudflare's own MCP server runs small scripts
// there; whatever they are about reaches them as JSON.

import { isIP } from 'node:net'
import { hasGrant, hostedServer } from '../../integrations'
import type { Change } from '../way-back/records'
import { execute } from './execute'

export interface DnsRecord {
  type: 'A' | 'AAAA' | 'CNAME'
  /** Where the name leads. */
  content: string
  /** Visitors reach Cloudflare first. */
  proxied: boolean
}

export interface DnsRecordRequest extends DnsRecord {
  hostname: string
  comment: string
}

export type EnsuredRecord =
  | {
      ok: true
      zone: string
      action: 'present' | 'updated' | 'created'
      record: DnsRecord
      before: DnsRecord | null
      /** Of the record that was there: by it, a deployment knows its own. */
      comment: string | null
    }
  /** "several": nobody can tell which of them to change. */
  | { ok: false; reason: 'no_zone' | 'several'; zone: string | null; records: DnsRecord[] }

export interface ZoneInfo {
  /** Null: the name lies in none of the account's. */
  zone: string | null
  /** How Cloudflare reaches the server behind it; null when that can't be read. */
  mode: 'off' | 'flexible' | 'full' | 'strict' | null
  status: string | null
  paused: boolean
  record: DnsRecord | null
}

/** Cloudflare refuses longer ones. */
const MAX_COMMENT = 100
const CHANGE_MS = 90_000
const READ_MS = 60_000

export const cloudflareReady = (): Promise<boolean> => hasGrant(hostedServer('cloudflare'))

export function recordFor(
  hostname: string,
  target: string,
  proxied: boolean,
  comment: string,
): DnsRecordRequest {
  const type = ({ 4: 'A', 6: 'AAAA' } as const)[isIP(target)] ?? 'CNAME'
  return { hostname, type, content: target, proxied, comment: [...comment].slice(0, MAX_COMMENT).join('') }
}

/**
 * Throws a `DnsError`. `onCall` hears what is asked of Cloudflare; nothing is changed until `before` has noted down what
 * was there.
 */
export async function ensureRecord(
  want: DnsRecordRequest,
  signal?: AbortSignal,
  onCall?: (call: string) => void,
  before?: (change: Change, comment: string | null) => Promise<void>,
): Promise<EnsuredRecord> {
  const { hostname, type } = want
  onCall?.(`execute → ${hostedServer('cloudflare').url} (zone lookup, then ${type} ${hostname})`)
  const run = (write: boolean) =>
    execute<EnsuredRecord>(
      ENSURE,
      { ...want, write, zones: [...parents(hostname).slice(1), hostname] },
      { signal, timeoutMs: CHANGE_MS },
    )
  if (before) {
    const found = await run(false)
    if (!found.ok || found.action === 'present') return found
    await before({ kind: 'dns', name: hostname, before: found.before, now: found.record }, found.comment)
  }
  return run(true)
}

/** Null when Cloudflare can't be asked. */
export const zoneInfo = (hostname: string, signal?: AbortSignal): Promise<ZoneInfo | null> =>
  execute<ZoneInfo>(INFORM, { hostname, zones: parents(hostname) }, { signal, timeoutMs: READ_MS }).catch(
    () => null,
  )

export const zoneSslMode = async (hostname: string, signal?: AbortSignal): Promise<ZoneInfo['mode']> =>
  (await zoneInfo(hostname, signal))?.mode ?? null

/** "a.shop.example.com", "shop.example.com", "example.com" */
function parents(hostname: string): string[] {
  const labels = hostname.split('.')
  return labels.slice(0, Math.max(1, labels.length - 1)).map((_, at) => labels.slice(at).join('.'))
}

// ── Scripts ──────────────────────────────────────────────────────────────────────────────────────────────────────
// They run at Cloudflare, with `want` before them.

const COMMON = `
  const ask = async (method, path, body) => {
    const answer = await cloudflare.request({ method, path, body })
    if (answer.success !== false) return answer.result
    const reasons = (answer.errors ?? []).map(error => error.message ?? String(error))
    throw new Error(reasons.join('; ') || 'Cloudflare refused the request.')
  }
  const findZone = async () => {
    for (const name of want.zones) {
      const [zone] = await ask('GET', '/zones?name=' + encodeURIComponent(name))
      if (zone) return zone
    }
  }
  const bare = ({ type, content, proxied }) => ({ type, content, proxied: Boolean(proxied) })
  const recordsIn = async zone => {
    const name = encodeURIComponent(want.hostname)
    const all = await ask('GET', '/zones/' + zone.id + '/dns_records?per_page=100&name=' + name)
    return all.filter(({ type }) => ['A', 'AAAA', 'CNAME'].includes(type))
  }
  const zone = await findZone()
`

const ENSURE = `${COMMON}
  if (!zone) return { ok: false, reason: 'no_zone', zone: null, records: [] }
  const records = await recordsIn(zone)
  if (records.length > 1) return { ok: false, reason: 'several', zone: zone.name, records: records.map(bare) }
  const [old] = records
  const before = old ? bare(old) : null
  const record = bare(want)
  const same =
    before &&
    before.type === record.type &&
    before.content.toLowerCase() === record.content.toLowerCase() &&
    before.proxied === record.proxied
  const action = same ? 'present' : old ? 'updated' : 'created'
  if (want.write && !same) {
    const path = '/zones/' + zone.id + '/dns_records' + (old ? '/' + old.id : '')
    const body = { ...record, name: want.hostname, ttl: 1, comment: want.comment }
    await ask(old ? 'PUT' : 'POST', path, body)
  }
  return { ok: true, zone: zone.name, action, record, before, comment: old?.comment ?? null }
`

const INFORM = `${COMMON}
  if (!zone) return { zone: null, mode: null, status: null, paused: false, record: null }
  const [record] = await recordsIn(zone)
  const ssl = await ask('GET', '/zones/' + zone.id + '/settings/ssl').catch(() => null)
  return {
    zone: zone.name,
    mode: ssl?.value ?? null,
    status: zone.status ?? null,
    paused: Boolean(zone.paused),
    record: record ? bare(record) : null,
  }
`
