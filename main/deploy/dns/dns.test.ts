import { createSocket } from 'node:dgram'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { startDns } from '../../../test/doubles/dns'
import { loadConfig, setConfig } from '../../core/config'
import { clearSealed } from '../../integrations'
import { httpCheck } from '../checks/http-check'
import { cloudflare } from './for-tests'
import { publicLookup, resolveName } from './lookup'
import { cloudflareReady, ensureRecord, recordFor, zoneInfo } from './records'

/**
 * Quotes, a backtick, a backslash and a line separator all mean something in a script’s source.
 * `execute` writes the values into its script as JSON, and this text has to arrive in the record
 * unchanged.
 */
const COMMENT = 'Plovin · "+`it’s`+" \\ \u2028 test environment'

test('a record is made, left alone, and changed only once what was there is noted down', async () => {
  // Both zones fit test.shop.example.com. The longer one has to be chosen, as the answer’s `zone`
  // shows further down.
  const { account, server } = await cloudflare('example.com', 'shop.example.com')
  expect(await cloudflareReady()).toBe(true)
  const calls: string[] = []
  const name = 'test.shop.example.com'
  const want = recordFor(name, '203.0.113.10', { proxied: false, comment: COMMENT })
  const record = { type: 'A', content: '203.0.113.10', proxied: false }
  // A record of another name in the same zone: it must neither pass for the wanted one nor be
  // touched.
  const theirs = { id: 'theirs', name: 'mail.shop.example.com', ...record, content: '203.0.113.99' }
  account.records.push(theirs as (typeof account.records)[number])
  const created = await ensureRecord(want, { onCall: call => calls.push(call) })
  // It was there first, so `shift` takes out this one and leaves the new record alone in the
  // account.
  expect(account.records.shift()).toMatchObject({ content: '203.0.113.99' })
  expect(created).toMatchObject({
    ok: true,
    zone: 'shop.example.com',
    action: 'created',
    record,
    before: null,
  })
  expect(calls).toEqual([`execute → ${server.url} (zone lookup, then A ${name})`])
  expect(account.records).toMatchObject([{ ...record, name, ttl: 1, comment: COMMENT }])

  const notes: unknown[] = []
  // Called with the change before it is made: the account must still have the old record at that
  // moment, or there would be nothing reliable to go back to.
  const before = async (change: unknown) => {
    notes.push(change)
    expect(account.records).toMatchObject([record])
  }
  // The record is already as wanted, so nothing is changed and `before` isn’t called.
  expect(await ensureRecord(want, { before })).toMatchObject({ action: 'present' })
  expect(notes).toEqual([])
  const own = { comment: 'The old shop', ttl: 3600, tags: ['team:shop'] }
  // As if the user had edited the record at Cloudflare. The update below has to keep the TTL and
  // tags, and add to the comment instead of replacing it.
  Object.assign(account.records[0]!, own)
  const kept = { ttl: own.ttl, comment: own.comment }
  // The target is a host name this time, not an address, so the record turns from an A into a
  // CNAME.
  const moved = recordFor(name, 'proxy.example.com', { proxied: false, comment: 'Plovin · Shop' })
  expect(await ensureRecord(moved, { before })).toMatchObject({
    action: 'updated',
    before: { ...record, ...kept },
  })
  expect(notes).toEqual([
    {
      kind: 'dns',
      name,
      before: { ...record, ...kept },
      now: { type: 'CNAME', content: 'proxy.example.com', proxied: false },
    },
  ])
  // What the user has set there stays.
  expect(account.records).toMatchObject([
    { ...own, type: 'CNAME', content: 'proxy.example.com', comment: 'The old shop · Plovin · Shop' },
  ])
  expect(await zoneInfo(name)).toMatchObject({ mode: null })
  account.sslMode = 'flexible'
  expect(await zoneInfo(name)).toMatchObject({
    zone: 'shop.example.com',
    mode: 'flexible',
    record: { type: 'CNAME' },
  })
})

test('a name with several records, and one of somebody else, are never changed', async () => {
  const { account } = await cloudflare('example.com')
  const want = recordFor('www.example.com', '2001:db8::1', { proxied: true, comment: COMMENT })
  expect(want.type).toBe('AAAA')
  // Both are A records while an AAAA is wanted: it is the name that counts, not the type, and with
  // two there is no telling which to replace.
  for (const content of ['203.0.113.1', '203.0.113.2']) {
    account.records.push({
      id: content,
      type: 'A',
      name: want.hostname,
      content,
      proxied: false,
      ttl: 1,
      comment: '',
    })
  }
  const several = await ensureRecord(want)
  expect(several).toMatchObject({ ok: false, reason: 'several', zone: 'example.com', records: [{}, {}] })
  const foreign = recordFor('www.example.org', '203.0.113.1', { proxied: true, comment: COMMENT })
  // Refusals like this one are answers with a `reason`; `ensureRecord` throws only for failures
  // such as those in the next test.
  expect(await ensureRecord(foreign)).toMatchObject({ ok: false, reason: 'no_zone' })
  expect(await zoneInfo(foreign.hostname)).toMatchObject({ zone: null, record: null })
  // Nobody asks Cloudflare for its names.
  account.zoneStatuses['example.com'] = 'moved'
  // The two records are still there, yet the reason is the zone’s state: that is judged first.
  expect(await ensureRecord(want)).toMatchObject({ ok: false, reason: 'inactive', zone: 'example.com' })
  expect(account.calls.filter(call => !call.startsWith('GET '))).toEqual([])
})

test('failures tell who can mend them', async () => {
  const { account, server } = await cloudflare('example.com')
  const want = recordFor('www.example.com', '203.0.113.1', { proxied: true, comment: 'x'.repeat(200) })
  expect(want.comment).toHaveLength(100)
  // Hands the error back as a value, so that its fields can be compared.
  const refusal = async (code: number, message: string) => {
    account.refusal = { code, message }
    return ensureRecord(want).catch(error => error)
  }
  const taken = 'An A, AAAA, or CNAME record with that host already exists.'
  const ours = { grant: false, network: false }
  // The code in front of the message is gone, and a code other than 10000 says nothing about
  // permissions.
  expect(await refusal(81053, taken)).toMatchObject({ ...ours, message: taken, permission: false })
  expect(await refusal(10000, 'Authentication error')).toMatchObject({ ...ours, permission: true })
  // No code here: the wording alone, "authoriz" in any case, tells that access has to be granted
  // again. "Authentication error" above doesn’t match it.
  account.refusal = 'Unauthorized to access requested resource'
  await expect(ensureRecord(want)).rejects.toMatchObject({ grant: true })
  account.refusal = null
  // Canceled before it starts. `execute` looks at the signal before the error itself, so this
  // never passes for a network failure.
  const stopped = ensureRecord(want, { signal: AbortSignal.abort() })
  await expect(stopped).rejects.toMatchObject({ message: 'Canceled.', network: false })
  server.plan('POST /mcp', { status: 502, body: '<html>' })
  await expect(ensureRecord(want)).rejects.toMatchObject({ network: true })
  server.revokeTokens()
  await expect(ensureRecord(want)).rejects.toMatchObject({ grant: true, network: false })
  await server.close()
  await expect(ensureRecord(want)).rejects.toMatchObject({ grant: false, network: true })
  // Null as a whole means that Cloudflare couldn’t be asked; a name without a zone gives an object
  // whose `zone` is null.
  expect(await zoneInfo(want.hostname)).toBeNull()
  clearSealed('cloudflare', 'oauth')
  expect(await cloudflareReady()).toBe(false)
  // The server is still closed, but without a sign-in the missing grant is what gets reported, not
  // the network.
  await expect(ensureRecord(want)).rejects.toMatchObject({ grant: true })
})

test('names are looked up where the world looks, then where this computer does', async () => {
  const dns = await startDns({ 'shop.test': ['127.0.0.1', '2001:db8::10'] })
  onTestFinished(() => dns.close())
  setConfig(loadConfig({ PLOVIN_DNS_SERVERS: dns.address }))
  expect(await resolveName('Shop.test')).toEqual(['127.0.0.1', '2001:db8::10'])
  expect(await resolveName('new.test')).toBeNull()

  const site = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
  onTestFinished(() => void site.close())
  await new Promise(resolve => site.once('listening', resolve))
  const { port } = site.address() as AddressInfo
  // Settles with the status or the error’s code and never rejects. Without an agent each visit
  // opens its own connection, so the name is looked up anew.
  const visit = (host: string) =>
    new Promise(resolve =>
      get({ host, port, lookup: publicLookup, agent: false }, response => {
        // Unread data would hold the connection open.
        response.resume()
        resolve(response.statusCode)
      }).on('error', error => resolve((error as NodeJS.ErrnoException).code)),
    )
  expect(await visit('shop.test')).toBe(200)
  // The DNS server doesn’t have this name, so this computer’s own lookup has to find it.
  expect(await visit('localhost')).toBe(200)
  // This name wasn’t found a moment ago. That miss must not be remembered, or a record just made
  // would seem absent.
  dns.names['new.test'] = ['127.0.0.1']
  expect(await visit('new.test')).toBe(200)

  // Many companies let nobody ask other servers than their own.
  const silent = [createSocket('udp4'), createSocket('udp4')]
  // These sockets take questions and never answer, so the lookup has to give up on them by itself
  // and go on to this computer.
  for (const socket of silent) {
    onTestFinished(() => void socket.close())
    await new Promise<void>(resolve => socket.bind(0, '127.0.0.1', resolve))
  }
  const servers = silent.map(socket => `127.0.0.1:${socket.address().port}`).join()
  setConfig(loadConfig({ PLOVIN_DNS_SERVERS: servers }))
  const [checked, found] = await Promise.all([
    httpCheck(`http://localhost:${port}`, new AbortController().signal),
    resolveName('localhost'),
  ])
  expect(checked).toMatchObject({ status: 200 })
  // `toContain`, since a computer may also list ::1 for localhost.
  expect(found).toContain('127.0.0.1')

  setConfig(loadConfig({ PLOVIN_DNS_SERVERS: '' }))
  expect(await resolveName('localhost')).toContain('127.0.0.1')
  // The ending .invalid is reserved and has no names, so this fails on any network.
  expect(await resolveName('nowhere.invalid')).toBeNull()
})
