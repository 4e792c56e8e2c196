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
  ttl: number
  comment: string
}

export interface CloudflareAccount {
  tools: Tools
  /** In all zones. */
  records: CloudflareRecord[]
  sslMode: 'off' | 'flexible' | 'full' | 'strict'
  /** "PUT /zones/zone-example.com/dns_records/1" */
  calls: string[]
  /** Every request is refused for this reason. */
  refuses: string | null
}

interface Request {
  method: string
  path: string
  body?: Omit<CloudflareRecord, 'id'>
}

export function cloudflareAccount(...zones: string[]): CloudflareAccount {
  const account: CloudflareAccount = {
    tools: {
      execute: ({ code }) => runInNewContext(`(${code})()`, { cloudflare: { request }, encodeURIComponent }),
    },
    records: [],
    sslMode: 'full',
    calls: [],
    refuses: null,
  }
  let last = 0

  async function request({ method, path, body }: Request) {
    account.calls.push(`${method} ${path}`)
    if (account.refuses) return { success: false, errors: [{ code: 10000, message: account.refuses }] }
    const result = answer(method, new URL(path, 'https://api.test'), body)
    return result === undefined
      ? { success: false, errors: [{ code: 7003, message: 'Could not route to the request' }] }
      : { success: true, errors: [], result }
  }

  function answer(method: string, { pathname, searchParams }: URL, body?: Request['body']) {
    const name = searchParams.get('name')
    if (pathname === '/zones')
      return zones
        .filter(zone => zone === name)
        .map(zone => ({ id: `zone-${zone}`, name: zone, status: 'active', paused: false }))
    const [, zone, part, id] =
      /^\/zones\/zone-([^/]+)\/(dns_records|settings\/ssl)(?:\/(.+))?$/.exec(pathname) ?? []
    if (!zone || !zones.includes(zone)) return undefined
    if (part === 'settings/ssl') return { id: 'ssl', value: account.sslMode }
    if (method === 'GET') return account.records.filter(record => record.name === name)
    if (method === 'POST') {
      const record = { ...body!, id: String(++last) }
      account.records.push(record)
      return record
    }
    const record = account.records.find(each => each.id === id)
    return record && Object.assign(record, body)
  }
  return account
}
