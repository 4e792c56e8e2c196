// A Cloudflare account, as the one tool of Cloudflare's MCP server shows it: the tool runs scripts, which send requests
// to Cloudflare's API. It knows zones, their DNS records and their mode of encryption, and refuses every other request.
// No name really leads anywhere because of a record.
//
//   const account = cloudflareAccount('example.com')
//   const double = await startHostedMcp({ log, tools: account.tools })

import { runInNewContext } from 'node:vm'
import type { Tools } from './tools'

export interface CloudflareRecord {
  id: string
  type: string
  name: string
  content: string
  proxied: boolean
  /** In seconds. 1 leaves it to Cloudflare, which is the only choice behind its proxy. */
  ttl: number
  comment: string
  tags?: string[]
}

/** All of it may be read and changed at any time. */
export interface CloudflareAccount {
  tools: Tools
  /** Those of all zones. */
  records: CloudflareRecord[]
  /** How Cloudflare's proxy reaches servers. Null: whoever signed in may not see a zone's settings. */
  sslMode: 'off' | 'flexible' | 'full' | 'strict' | null
  /**
   * By zone: 'pending' or 'moved' when the domain's name servers aren't Cloudflare's. Zones without an entry are
   * active.
   */
  zoneStatuses: Record<string, string>
  /** The requests of all scripts, in order: "PUT /zones/zone-example.com/dns_records/1". */
  calls: string[]
  /** Why every request is refused, with Cloudflare's code or without. Null: none is. */
  refusal: string | { code: number; message: string } | null
}

interface Request {
  method: string
  path: string
  body?: Partial<CloudflareRecord>
}

export function cloudflareAccount(...zones: string[]): CloudflareAccount {
  const account: CloudflareAccount = {
    tools: {
      execute: ({ code }) => runInNewContext(`(${code})()`, { cloudflare: { request }, encodeURIComponent }),
    },
    records: [],
    sslMode: null,
    zoneStatuses: {},
    calls: [],
    refusal: null,
  }
  let lastRecordId = 0

  async function request({ method, path, body }: Request) {
    account.calls.push(`${method} ${path}`)
    const { refusal } = account
    if (refusal) {
      const error = typeof refusal === 'string' ? { code: 9109, message: refusal } : refusal
      return { success: false, errors: [error] }
    }
    const result = answer(method, new URL(path, 'https://api.test'), body)
    return result === undefined
      ? { success: false, errors: [{ code: 7003, message: 'Could not route to the request' }] }
      : { success: true, errors: [], result }
  }

  /** Undefined: there is no such place. */
  function answer(method: string, { pathname, searchParams }: URL, body?: Request['body']) {
    if (pathname === '/zones') return zonesNamed(searchParams.get('name'))

    const [, zone, part, id] =
      /^\/zones\/zone-([^/]+)\/(dns_records|settings\/ssl)(?:\/(.+))?$/.exec(pathname) ?? []
    if (!zone || !zones.includes(zone)) return undefined
    if (part === 'settings/ssl') return account.sslMode ? { id: 'ssl', value: account.sslMode } : undefined

    if (method === 'GET') {
      // Like the real one, it passes over filters that it doesn't know: then all records come.
      const name = searchParams.get('name.exact')
      return account.records.filter(record => name === null || record.name === name)
    }
    if (method === 'POST') {
      const record = wholeRecord({ ...body, id: String(++lastRecordId) })
      account.records.push(record)
      return record
    }
    // PUT forgets whatever it isn't told, the others keep it.
    const record = account.records.find(each => each.id === id)
    return (
      record && Object.assign(record, wholeRecord(method === 'PUT' ? { ...body } : { ...record, ...body }))
    )
  }

  const zonesNamed = (name: string | null) =>
    zones
      .filter(zone => zone === name)
      .map(zone => ({
        id: `zone-${zone}`,
        name: zone,
        status: account.zoneStatuses[zone] ?? 'active',
        paused: false,
      }))

  return account
}

function wholeRecord(fields: Partial<CloudflareRecord>): CloudflareRecord {
  const record = { comment: '', tags: [], ttl: 1, ...fields } as unknown as CloudflareRecord
  return record.proxied ? { ...record, ttl: 1 } : record
}
