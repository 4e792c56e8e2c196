/*
 * Sends raw HTTP requests to a relay that stands before a double of the vault's MCP server, and
 * checks what gets through. Each test starts its own pair, with `vault_read` as the only allowed
 * tool. The double's `calls` and `notes` show whether a refused request went any further than the
 * relay.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startObsidian } from '../../../test/doubles/obsidian'
import { startRelay } from './relay'

async function setUp() {
  const obsidian = await startObsidian()
  onTestFinished(() => obsidian.close())
  const relay = await startRelay({
    upstream: `${obsidian.addresses.secure}/mcp/`,
    headers: { authorization: `Bearer ${obsidian.key}` },
    trust: 'unverified',
    allow: ['vault_read'],
    reason: 'the vault is read-only.',
  })
  onTestFinished(() => relay.close())
  // `path` is appended to an address that ends in `/mcp/`, so `more` asks for `/mcp/more`.
  // `headers` comes after `...init`, or a test's own headers would replace the defaults instead of
  // adding to them.
  const ask = (body: BodyInit | null, { path = '', ...init }: RequestInit & { path?: string } = {}) =>
    fetch(relay.url + path, {
      method: 'POST',
      body,
      ...init,
      headers: {
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        authorization: `Bearer ${relay.token}`,
        ...init.headers,
      },
    })
  return { obsidian, relay, ask }
}

/**
 * Without an `id` the message is a notification, which gets no answer.
 */
const call = (name: string, id?: number) => ({
  jsonrpc: '2.0',
  ...(id && { id }),
  method: 'tools/call',
  params: { name, arguments: { path: 'Ideas.md', content: 'Gone.' } },
})

test('lets the allowed tools pass, without the key being known', async () => {
  const { ask } = await setUp()
  const answer = await ask(JSON.stringify(call('vault_read', 1)), { path: '?x=1' })
  expect(answer.status).toBe(200)
  expect(await answer.json()).toMatchObject({ id: 1, result: { content: [{ text: '"A shop for tea."' }] } })
  // The relay forwards GET, so this 405 is the server's own answer passed back.
  expect((await ask(null, { method: 'GET' })).status).toBe(405)
})

test('no other tool is called, however it is asked for', async () => {
  const { obsidian, ask } = await setUp()
  // A blocked tool is a result with `isError` under status 200, not a protocol error.
  const blocked = (id: number | null) => ({
    id,
    result: {
      isError: true,
      content: [{ text: 'Plovin blocks vault_write: the vault is read-only.' }],
    },
  })
  expect(await (await ask(JSON.stringify(call('vault_write', 2)))).json()).toMatchObject(blocked(2))
  // One forbidden call stops the whole batch, even the allowed read. Three messages get two
  // answers, as the last has no `id`.
  const batch = [call('vault_read', 1), call('vault_write', 2), call('vault_write')]
  expect(await (await ask(JSON.stringify(batch))).json()).toMatchObject([
    {
      id: 1,
      error: { code: -32600, message: 'Refused with the rest of the batch: the vault is read-only.' },
    },
    blocked(2),
  ])

  const written = JSON.stringify(call('vault_write', 1))
  const utf16 = { 'content-type': 'application/json; charset=utf-16le' }
  // The byte order mark survives decoding and isn't valid JSON.
  expect((await ask(`\ufeff${written}`)).status).toBe(400)
  // The relay decodes as UTF-8 whatever charset is declared, so UTF-16 doesn't parse.
  expect((await ask(Buffer.from(written, 'utf16le'), { headers: utf16 })).status).toBe(400)
  // A batch within a batch is refused, since each item must be an object.
  expect((await ask(`[${JSON.stringify([call('vault_write', 1)])}]`)).status).toBe(400)
  expect((await ask('')).status).toBe(400)
  expect(obsidian.notes['Ideas.md']).toBe('A shop for tea.')
  expect(obsidian.calls).toEqual([])
})

test('whoever hasn’t got the token stays out', async () => {
  const { obsidian, relay, ask } = await setUp()
  // As long as the real token, so the contents are compared and not just the lengths.
  const wrong = { headers: { authorization: `Bearer ${'x'.repeat(relay.token.length)}` } }
  expect((await ask('{}', wrong)).status).toBe(401)
  expect((await ask('{}', { headers: { authorization: `Bearer ${obsidian.key}` } })).status).toBe(401)
  expect((await ask('{}', { path: 'more' })).status).toBe(404)
  expect((await ask('{}', { method: 'PUT' })).status).toBe(405)
  expect(obsidian.calls).toEqual([])
})

test('takes 4 MiB and not a byte more, and says when the vault is gone', async () => {
  const { obsidian, ask } = await setUp()
  const message = JSON.stringify(call('vault_read', 1))
  // JSON allows spaces at its end, so the message stays valid at any size. It is plain ASCII, so
  // characters count as bytes.
  const padded = (size: number) => message + ' '.repeat(size - message.length)
  // The limit is inclusive: 4,194,304 bytes pass.
  expect((await ask(padded(4 * 1024 * 1024))).status).toBe(200)
  expect((await ask(padded(4 * 1024 * 1024 + 1))).status).toBe(413)
  await obsidian.close()
  const gone = await ask(message)
  expect([gone.status, await gone.text()]).toEqual([502, 'The MCP server didn’t answer.'])
})
