// A Cloudflare account behind the tool that runs scripts in it: zones with their DNS records.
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
  /** 1: Cloudflare's own choice, and the only one behind its proxy. */
  ttl: number
  comment: string
  tags?: string[]
}

export interface CloudflareAccount {
  tools: Tools
  /** In all zones. */
  records: CloudflareRecord[]
  /** Null: the grant doesn't reach as far as a zone's settings. */
  sslMode: 'off' | 'flexible' | 'full' | 'strict' | null
  /** 'pending' or 'moved': the domain's name servers aren't Cloudflare's. Without an entry it is active. */
  statuses: Record<string, string>
  /** "PUT /zones/zone-example.com/dns_records/1" */
  calls: string[]
  /** Every request is refused for this reason, with its code or without. */
  refuses: string | { code: number; message: string } | null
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
    statuses: {},
    calls: [],
    refuses: null,
  }
  let last = 0

  async function request({ method, path, body }: Request) {
    account.calls.push(`${method} ${path}`)
    const { refuses } = account
    if (refuses) {
      const error = typeof refuses === 'string' ? { code: 9109, message: refuses } : refuses
      return { success: false, errors: [error] }
    }
    const result = answer(method, new URL(path, 'https://api.test'), body)
    return result === undefined
      ? { success: false, errors: [{ code: 7003, message: 'Could not route to the request' }] }
      : { success: true, errors: [], result }
  }

  function answer(method: string, { pathname, searchParams }: URL, body?: Request['body']) {
    const name = searchParams.get('name')
    if (pathname === '/zones') {
      return zones
        .filter(zone => zone === name)
        .map(zone => ({
          id: `zone-${zone}`,
          name: zone,
          status: account.statuses[zone] ?? 'active',
          paused: false,
        }))
    }
    const [, zone, part, id] =
      /^\/zones\/zone-([^/]+)\/(dns_records|settings\/ssl)(?:\/(.+))?$/.exec(pathname) ?? []
    if (!zone || !zones.includes(zone)) return undefined
    if (part === 'settings/ssl') return account.sslMode ? { id: 'ssl', value: account.sslMode } : undefined
    if (method === 'GET') {
      // Records know no other filter of this kind: without it, all of them come.
      const exact = searchParams.get('name.exact')
      return account.records.filter(record => exact === null || record.name === exact)
    }
    const whole = (given: Partial<CloudflareRecord>) => {
      const record = { comment: '', tags: [], ttl: 1, ...given } as unknown as CloudflareRecord
      return record.proxied ? { ...record, ttl: 1 } : record
    }
    if (method === 'POST') {
      const record = whole({ ...body, id: String(++last) })
      account.records.push(record)
      return record
    }
    const record = account.records.find(each => each.id === id)
    // PUT forgets whatever it isn't told.
    return record && Object.assign(record, whole(method === 'PUT' ? { ...body } : { ...record, ...body }))
  }
  return account
}
