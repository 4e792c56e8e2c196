/*
 * Starts the real server on a loopback port and looks at it from outside: with raw HTTP requests
 * for what it refuses, and with the protocol's own client for what it does. The server, its token
 * and its settings are module state, so the tests change them through the exported functions and
 * then send requests again. A status is a snapshot: it keeps the port and token of its moment,
 * which is how an outdated token can be tried later.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { createServer, type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { redact } from '../../core/process'
import { setIdTokenSource } from '../../session/id-token'
import type { McpServerStatus } from '../records'
import { listActivity } from './activity'
import { connectClient, freePort, testMcpServer } from './for-tests'
import { applyPrefs, currentToken, regenerateToken, startMcpServer, status, stopMcpServer } from './server'

/**
 * The listener accepts this message without a session id, so sending it again begins another
 * session.
 */
const INITIALIZE = {
  jsonrpc: '2.0',
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'c', version: '1' } },
}

interface Ask {
  method?: string
  path?: string
  /**
   * An array sends the header once per value, and a value given here replaces the default of the
   * same name.
   */
  headers?: Record<string, string | string[]>
  /**
   * A string is sent as it is, so it can be broken JSON.
   */
  body?: string | object
}

/** As any program may send it, and not only as a well-behaved one does. */
async function ask(
  { listenPort, token }: McpServerStatus,
  { method = 'POST', path = '/mcp', headers, body }: Ask,
) {
  // Without an agent each request has its own connection, so an answer that closes it, as 413
  // does, can't disturb the next request.
  const sent = request({
    host: '127.0.0.1',
    port: listenPort!,
    method,
    path,
    agent: false,
    headers: {
      authorization: `Bearer ${token}`,
      accept: 'application/json, text/event-stream',
      'content-type': 'application/json',
      ...headers,
    },
  })
  sent.end(typeof body === 'object' ? JSON.stringify(body) : body)
  // The error handler stays attached, so a connection that breaks after the answer has begun
  // neither throws nor changes the result.
  const answer = await new Promise<IncomingMessage>((resolve, reject) =>
    sent.on('response', resolve).on('error', reject),
  )
  // This waits for the end of the answer, so it isn't suited to a GET that opens a session's
  // stream.
  const read = await text(answer)
  // Relies on `refuse` writing `error` as the first key. It stays undefined for an event stream.
  const error = /^\{"error":"(\w+)"/.exec(read)?.[1]
  return { status: answer.statusCode, headers: answer.headers, error, body: read }
}

test('answers programs of this computer that know the token, and nobody else', async () => {
  const { status } = await testMcpServer()
  const port = status.listenPort
  // Request, expected status, expected error code. Several rows fix the order of the checks:
  // `/other` without a token gives 404 and not 401, so the path comes before the token, and
  // OPTIONS gets 204 without one. An empty body is read as null, which is valid JSON but no
  // initialize message, hence `session_required` and not `invalid_json`. The last body has
  // 4,194,305 bytes, one more than the limit.
  const strangers: [Ask, number, string | undefined][] = [
    [{ headers: { host: `localhost:${port}` }, body: INITIALIZE }, 200, undefined],
    [{ headers: { host: 'LOCALHOST' }, method: 'OPTIONS' }, 204, undefined],
    [{ headers: { host: `[::1]:${port}`, authorization: '' }, method: 'OPTIONS' }, 204, undefined],
    [{ headers: { host: 'localhost:1' } }, 403, 'forbidden'],
    [{ headers: { host: '::1' } }, 403, 'forbidden'],
    [{ headers: { host: 'thief.example' } }, 403, 'forbidden'],
    [{ headers: { origin: 'http://localhost:3000' }, body: INITIALIZE }, 200, undefined],
    [{ headers: { origin: 'https://thief.example' } }, 403, 'forbidden'],
    [{ headers: { origin: ['https://thief.example', 'http://localhost'] } }, 403, 'forbidden'],
    [{ headers: { origin: 'null' } }, 403, 'forbidden'],
    [{ headers: { origin: '' } }, 403, 'forbidden'],
    [{ path: '/other', headers: { authorization: '' } }, 404, 'not_found'],
    [{ path: '//', headers: { authorization: '' } }, 404, 'not_found'],
    [{ headers: { authorization: '' } }, 401, 'unauthorized'],
    [{ headers: { authorization: `Bearer ${status.token} x` } }, 401, 'unauthorized'],
    [{ headers: { authorization: 'Bearer other' } }, 401, 'unauthorized'],
    [
      { path: '/mcp?a', headers: { authorization: `bearer  ${status.token}` }, body: INITIALIZE },
      200,
      undefined,
    ],
    [{ body: '{' }, 400, 'invalid_json'],
    [{ body: '' }, 400, 'session_required'],
    [{ body: { ...INITIALIZE, method: 'tools/list' } }, 400, 'session_required'],
    [{ body: INITIALIZE, headers: { 'mcp-session-id': 'gone' } }, 404, 'session_not_found'],
    [{ method: 'GET' }, 405, 'method_not_allowed'],
    [{ method: 'PUT', body: INITIALIZE }, 405, 'method_not_allowed'],
    [{ body: 'x'.repeat(4 * 1024 * 1024 + 1) }, 413, 'too_large'],
  ]
  for (const [sent, code, error] of strangers) {
    const answer = await ask(status, sent)
    // The body is left out because one of them is over 4 MB. `about` stands on both sides below so
    // that a failure names its request.
    const about = JSON.stringify({ ...sent, body: undefined })
    expect({ about, code: answer.status, error: answer.error }).toEqual({ about, code, error })
    expect(answer.headers['access-control-allow-origin']).toBeUndefined()
    if (code === 401) expect(answer.headers['www-authenticate']).toBe('Bearer')
  }
})

test('a client calls a tool, which the user can see afterwards', async () => {
  const { status, signOut } = await testMcpServer()
  const client = await connectClient(status)
  expect(client.getServerVersion()).toMatchObject({ name: 'plovin-arbenza', version: '1.2.3' })
  expect(client.getInstructions()).toContain('always asks the person in the app')
  const { tools } = await client.listTools()
  expect(tools.map(({ name }) => name)).toContain('whoami')
  expect((await client.callTool({ name: 'whoami' })).isError).toBeFalsy()
  // Signing out leaves the last account's token valid, so the session goes on and the tool itself
  // reports the error.
  signOut()
  expect((await client.callTool({ name: 'whoami' })).isError).toBe(true)
  // The newest call comes first.
  expect(listActivity().slice(0, 2)).toMatchObject([
    { client: 'an assistant', tool: 'whoami', outcome: 'error' },
    { client: 'an assistant', tool: 'whoami', outcome: 'ok' },
  ])
})

test('the token is each account’s own, and stays until the user wants another', async () => {
  const { addPerson, signIn, userData, status: first } = await testMcpServer()
  const endpoint = () => JSON.parse(readFileSync(join(userData, 'mcp-endpoint.json'), 'utf8'))
  expect(endpoint()).toEqual({ url: first.url, port: first.listenPort, token: first.token })
  // The mask removes the file type from the mode and leaves the permissions: reading and writing
  // for the owner alone.
  expect(statSync(join(userData, 'mcp-endpoint.json')).mode & 0o777).toBe(0o600)
  expect(redact(`token ${first.token}`)).toBe('token [redacted MCP server token]')
  const client = await connectClient(first)

  await addPerson('rui@example.com')
  await signIn('rui@example.com')
  // Another account's token counts now. The token is checked before the session is looked up, so
  // the old session id doesn't help.
  await expect(client.callTool({ name: 'whoami' })).rejects.toThrow('valid bearer token')
  expect((await ask(first, { body: INITIALIZE })).status).toBe(401)
  const other = status()
  expect(other.token).not.toBe(first.token)
  expect(endpoint().token).toBe(other.token)
  expect((await ask(other, { body: INITIALIZE })).status).toBe(200)

  // Tokens are saved by account, so the first one counts again when its account returns.
  await signIn('ines@example.com')
  expect((await ask(first, { body: INITIALIZE })).status).toBe(200)
  const renewed = await regenerateToken()
  expect(endpoint().token).toBe(renewed.token)
  expect((await ask(first, { body: INITIALIZE })).status).toBe(401)
  await stopMcpServer()
  expect(existsSync(join(userData, 'mcp-endpoint.json'))).toBe(false)
  // Stopping removes the endpoint file but changes no setting, so `enabled` stays true.
  expect(status()).toMatchObject({ enabled: true, running: false, url: null, token: null, stdio: null })
  await startMcpServer()
  expect(currentToken()).toBe(renewed.token)
})

test('what the user sets is kept, and a port that is taken can be tried again', async () => {
  const { userData } = await testMcpServer()
  const client = await connectClient(status())
  // Neither `enabled` nor the port changes, so the server isn't restarted and the client's session
  // survives.
  await applyPrefs({ allowApprovals: false })
  await client.ping()

  const taken = createServer()
  const port = await freePort()
  await new Promise<void>(resolve => taken.listen(port, '127.0.0.1', resolve))
  onTestFinished(() => void taken.close())
  // Expects test mode to be off, since `bind` would otherwise take a free port instead of failing.
  await expect(applyPrefs({ port })).rejects.toThrow('EADDRINUSE')
  // The settings are saved before the restart, so the new port stays although the old server has
  // stopped and no other runs.
  expect(status()).toMatchObject({ enabled: true, port, running: false })
  await expect(applyPrefs({ enabled: true })).rejects.toThrow('EADDRINUSE')
  await new Promise(resolve => taken.close(resolve))
  expect(await applyPrefs({ enabled: true })).toMatchObject({ running: true, listenPort: port })
  expect(readFileSync(join(userData, 'mcp-server.json'), 'utf8')).toBe(
    `{\n  "enabled": true,\n  "port": ${port},\n  "allowApprovals": false\n}\n`,
  )

  // Not awaited one by one: `applyPrefs` queues them, so each answer shows the state after its own
  // change.
  const changes = [
    applyPrefs({ enabled: false }),
    applyPrefs({ enabled: true }),
    applyPrefs({ enabled: false }),
  ]
  expect((await Promise.all(changes)).map(({ running }) => running)).toEqual([false, true, false])
  const ports: [unknown, number][] = [
    ['8080', 8080],
    [70_000, 47_821],
    [0, 47_821],
    [true, 47_821],
  ]
  // A bad port gives the default, not the one before: 70,000 follows 8080 and yields 47,821. The
  // server is off by now, so none of these ports is opened.
  for (const [port, stored] of ports) {
    expect(await applyPrefs({ port } as { port: number })).toMatchObject({ port: stored, running: false })
  }
})

test('a client that says nothing for an hour has to begin anew, one that listens doesn’t', async () => {
  const { status } = await testMcpServer()
  // Its open stream counts as an open request, so no idle timer runs for it.
  const listening = await connectClient(status)
  // Just these two are faked, so that real network traffic goes on while the hour is skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { headers } = await ask(status, { body: INITIALIZE })
  const ping = () =>
    ask(status, {
      body: { jsonrpc: '2.0', id: 2, method: 'ping' },
      headers: { 'mcp-session-id': String(headers['mcp-session-id']) },
    })
  await vi.advanceTimersByTimeAsync(59 * 60_000)
  expect((await ping()).status).toBe(200)
  // 118 minutes have passed since the start, but the ping in between began a new hour. The 61
  // minutes that follow exceed it.
  await vi.advanceTimersByTimeAsync(59 * 60_000)
  expect((await ping()).status).toBe(200)
  await vi.advanceTimersByTimeAsync(61 * 60_000)
  expect(await ping()).toMatchObject({ status: 404, error: 'session_not_found' })
  expect((await ask(status, { body: INITIALIZE })).status).toBe(200)
  vi.useRealTimers()
  await listening.ping()
})

test('stopping takes back what clients wait for', async () => {
  const { status } = await testMcpServer()
  const client = await connectClient(status)
  let asked = false
  // A promise that never settles keeps the tool call open until something cancels it.
  setIdTokenSource(() => {
    asked = true
    return new Promise(() => {})
  })
  // The timeout lies above the 5 seconds allowed below, so stopping can't pass by waiting until
  // the client gives up. The catch is attached at once because the call fails while the server is
  // still stopping.
  const call = client.callTool({ name: 'whoami' }, undefined, { timeout: 6000 }).catch(() => 'failed')
  // Without this, the server could stop before the call has reached the tool.
  await expect.poll(() => asked).toBe(true)
  const started = performance.now()
  await stopMcpServer()
  expect(performance.now() - started).toBeLessThan(5000)
  expect(await call).toBe('failed')
})
