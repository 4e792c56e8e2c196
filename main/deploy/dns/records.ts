// The DNS records of deployed names, in the user's Cloudflare account. Cloudflare's own MCP server runs small scripts
// there; whatever they are about reaches them as JSON.

import { isIP } from 'node:net'
import { hasGrant, hostedServer } from '../../integrations'
import type { Change, DnsRecord, KeptRecord } from '../way-back/records'
import { execute } from './execute'

export interface DnsRecordRequest extends DnsRecord {
  hostname: string
  /** A deployment knows its own record by this comment. It is written behind the user's. */
  comment: string
  /** What else the record gets when it is put back as it was before a deployment. */
  kept?: Pick<KeptRecord, 'ttl' | 'comment'>
}

export type EnsuredRecord =
  | {
      ok: true
      zone: string
      action: 'present' | 'updated' | 'created'
      record: DnsRecord
      before: KeptRecord | null
    }
  /**
   * "no_zone": the domain isn't in this account. "several": the name has several records, and nobody can tell which of them to
   * change. "inactive": the domain's name servers aren't Cloudflare's.
   */
  | { ok: false; reason: 'no_zone' | 'several' | 'inactive'; zone: string | null; records: DnsRecord[] }

export interface ZoneInfo {
  /** The domain that the name belongs to. Null: it isn't in this account. */
  zone: string | null
  /** How Cloudflare reaches the server behind it, which is its "SSL mode"; null when that can't be read. */
  mode: 'off' | 'flexible' | 'full' | 'strict' | null
  status: string | null
  paused: boolean
  record: DnsRecord | null
}

/** Cloudflare refuses longer comments. */
const MAX_COMMENT = 100
const CHANGE_MS = 90_000
const READ_MS = 60_000

export const cloudflareReady = (): Promise<boolean> => hasGrant(hostedServer('cloudflare'))

/** A record that leads `hostname` to `target`, which is an IP address or another name. */
export function recordFor(
  hostname: string,
  target: string,
  { proxied, comment }: Pick<DnsRecordRequest, 'proxied' | 'comment'>,
): DnsRecordRequest {
  const shortComment = [...comment].slice(0, MAX_COMMENT).join('')
  return { hostname, type: typeFor(target), content: target, proxied, comment: shortComment }
}

function typeFor(target: string): DnsRecord['type'] {
  const ipVersion = isIP(target)
  if (ipVersion === 4) return 'A'
  if (ipVersion === 6) return 'AAAA'
  return 'CNAME'
}

interface EnsureOptions {
  signal?: AbortSignal
  /** Gets a line for the log. */
  onCall?: (call: string) => void
  /** Notes down what was there. Nothing is changed until it has done so, or when it throws. */
  before?: (change: Extract<Change, { kind: 'dns' }>) => Promise<void>
}

/** Makes the record, or changes the one that is there. Throws a `DnsError`. */
export async function ensureRecord(
  request: DnsRecordRequest,
  { signal, onCall, before }: EnsureOptions = {},
): Promise<EnsuredRecord> {
  const { hostname, type } = request
  onCall?.(`execute → ${hostedServer('cloudflare').url} (zone lookup, then ${type} ${hostname})`)
  const run = ({ write }: { write: boolean }) =>
    execute<EnsuredRecord>(
      ENSURE,
      { ...request, write, maxComment: MAX_COMMENT, zones: [...parents(hostname).slice(1), hostname] },
      { signal, timeoutMs: CHANGE_MS },
    )
  if (before) {
    const planned = await run({ write: false })
    if (!planned.ok || planned.action === 'present') return planned
    await before({ kind: 'dns', name: hostname, before: planned.before, now: planned.record })
  }
  return run({ write: true })
}

/** Null when Cloudflare can't be asked. */
export const zoneInfo = (hostname: string, signal?: AbortSignal): Promise<ZoneInfo | null> =>
  execute<ZoneInfo>(INFORM, { hostname, zones: parents(hostname) }, { signal, timeoutMs: READ_MS }).catch(
    () => null,
  )

export const zoneSslMode = async (hostname: string, signal?: AbortSignal): Promise<ZoneInfo['mode']> =>
  (await zoneInfo(hostname, signal))?.mode ?? null

/** The domains that a name may belong to: "a.shop.example.com", "shop.example.com", "example.com" */
function parents(hostname: string): string[] {
  const labels = hostname.split('.')
  return labels.slice(0, Math.max(1, labels.length - 1)).map((_, index) => labels.slice(index).join('.'))
}

// ── Scripts ──────────────────────────────────────────────────────────────────────────────────────────────────────
// They run at Cloudflare, where `execute` declares `want` before them.

/** Finds the zone of the name. */
const COMMON = `
  const ask = async (method, path, body) => {
    const answer = await cloudflare.request({ method, path, body })
    if (answer.success !== false) return answer.result
    const reasons = (answer.errors ?? []).map(({ code, message }) => (code ? code + ': ' : '') + message)
    throw new Error(reasons.join('; ') || 'Cloudflare refused the request.')
  }
  const isActive = ({ status, paused }) => !status || status === 'active' || paused
  const findZone = async () => {
    let other
    for (const name of want.zones) {
      const [zone] = await ask('GET', '/zones?name=' + encodeURIComponent(name))
      if (zone && isActive(zone)) return zone
      other ??= zone
    }
    return other
  }
  const bare = ({ type, content, proxied }) => ({ type, content, proxied: Boolean(proxied) })
  const recordsIn = async zone => {
    const name = encodeURIComponent(want.hostname)
    const all = await ask('GET', '/zones/' + zone.id + '/dns_records?per_page=100&name.exact=' + name)
    // Whatever the filter does, nobody else's record is written over.
    const isOurs = record => record.name?.toLowerCase() === want.hostname.toLowerCase()
    return all.filter(record => isOurs(record) && ['A', 'AAAA', 'CNAME'].includes(record.type))
  }
  const zone = await findZone()
`

/** Answers an `EnsuredRecord`. Without `want.write` it only says what it would do. */
const ENSURE = `${COMMON}
  if (!zone) return { ok: false, reason: 'no_zone', zone: null, records: [] }
  if (!isActive(zone)) return { ok: false, reason: 'inactive', zone: zone.name, records: [] }
  const records = await recordsIn(zone)
  if (records.length > 1) return { ok: false, reason: 'several', zone: zone.name, records: records.map(bare) }
  const [old] = records
  const before = old ? { ...bare(old), ttl: old.ttl, comment: old.comment ?? null } : null
  const record = bare(want)
  const same =
    before &&
    before.type === record.type &&
    before.content.toLowerCase() === record.content.toLowerCase() &&
    before.proxied === record.proxied
  const action = same ? 'present' : old ? 'updated' : 'created'
  if (want.write && !same) {
    const path = '/zones/' + zone.id + '/dns_records'
    // What the user has noted there stays, ahead of our own comment.
    const noted = old?.comment ?? ''
    const both = noted.includes(want.comment) ? noted : [noted, want.comment].filter(Boolean).join(' · ')
    const comment = [...both].length > want.maxComment ? want.comment : both
    // Whatever isn't named stays as the user has set it.
    if (old) await ask('PATCH', path + '/' + old.id, { ...record, comment, ...want.kept })
    else await ask('POST', path, { ...record, name: want.hostname, ttl: 1, comment })
  }
  return { ok: true, zone: zone.name, action, record, before }
`

/** Answers a `ZoneInfo`. */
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
