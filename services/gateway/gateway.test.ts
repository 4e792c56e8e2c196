/*
 * Runs the gateway over real HTTP, between a test client and a small server that plays the
 * operator's. `withModels` builds both sides and signs in a user with a gateway key; a test may
 * hand it a handler that scripts the model server's answers and records what arrives there. The
 * tests then compare both ends: the status and message that the client gets, and what reached the
 * model server. The handlers work on arrays of their test, so the order of requests matters.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bearer, PASSWORD, send, testServices } from '../for-tests/server'

async function withModels(answer?: (request: IncomingMessage, response: ServerResponse) => void) {
  let models = null
  if (answer) {
    const upstream = createServer(answer).listen(0, '127.0.0.1')
    await once(upstream, 'listening')
    onTestFinished(() => {
      // A stream that a test leaves open would keep the server from closing, so its connections
      // are cut.
      upstream.closeAllConnections()
      upstream.close()
    })
    // The gateway strips a final `/v1` before it adds the path. With this address, `/v1/messages`
    // arrives as such and not as `/v1/v1/messages`.
    models = { address: `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/v1`, key: 'operator' }
  }
  const server = await testServices({ models })
  const { idToken } = await server.signIn('ines@example.com')
  const key = (await send('GET', `${server.at.accounts}/auth/litellm-token`, undefined, bearer(idToken))).data
    .token
  // The key is older than the workspace. It works all the same, because membership is looked up
  // with each request.
  await send('POST', `${server.at.pipeline}/workspace`, { name: 'Halden' }, bearer(idToken))
  return { server, idToken, base: server.services.addresses.PLOVIN_B2C_URL, key, auth: bearer(key) }
}

test('without models the list is empty and everything else says so; only unknown keys get a 401', async () => {
  const { base, key, auth } = await withModels()
  const list = await fetch(`${base}/v1/models-list`, { headers: auth })
  expect([list.status, await list.json()]).toEqual([200, []])
  expect(await send('POST', `${base}/v1/chat/completions`, {}, auth)).toMatchObject({
    status: 404,
    error: { message: 'This server has no AI models.' },
  })
  // Near misses of a real key count as unknown, and so does the model server's own key, which
  // belongs to no person.
  const forged = [key.slice(0, -1), key.replace('usr_', 'usr_x'), `plv-${'x'.repeat(40)}`, 'operator']
  for (const wrong of forged) {
    expect((await send('GET', `${base}/v1/models-list`, undefined, bearer(wrong))).status, wrong).toBe(401)
  }
})

test('a request goes to the operator’s server with the operator’s key, and its answer comes back as it grows', async () => {
  const asked: { path?: string; headers: IncomingMessage['headers']; body: string }[] = []
  const answering: ServerResponse[] = []
  const { base, key, auth } = await withModels(async (request, response) => {
    // This 404 sends the gateway on to the plain list at `/v1/models`.
    if (request.url === '/v1/models-list') return response.writeHead(404).end()
    if (request.url === '/v1/models') {
      response.writeHead(200, { 'content-type': 'application/json' })
      return response.end(
        JSON.stringify({ data: [{ id: 'large' }, { id: 'plain', supports_tool_use: false }] }),
      )
    }
    asked.push({ path: request.url, headers: request.headers, body: await text(request) })
    // Kept without being ended, so that the test can read a first part and later see whether the
    // connection was dropped.
    answering.push(response)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write('data: one\n\n')
  })

  const ending = new AbortController()
  const answer = await fetch(`${base}/v1/messages?beta=true`, {
    method: 'POST',
    headers: { ...auth, 'content-type': 'application/json', 'anthropic-version': '1', cookie: 'private' },
    body: '{"stream":true}',
    signal: ending.signal,
  })
  // The first part is here although the answer hasn't ended.
  const { value } = (await answer.body?.getReader().read()) ?? {}
  expect(Buffer.from(value ?? []).toString()).toBe('data: one\n\n')
  expect(asked).toMatchObject([
    {
      path: '/v1/messages?beta=true',
      headers: { 'x-api-key': 'operator', 'anthropic-version': '1' },
      body: '{"stream":true}',
    },
  ])
  // The cookie isn't among the headers that are passed on, and the operator's key has replaced the
  // person's.
  expect(JSON.stringify(asked)).not.toMatch(`${key}|private`)
  // Whoever stops listening stops the model too. That is nothing for the server's log.
  const log = vi.spyOn(console, 'error')
  ending.abort()
  await vi.waitFor(() => expect(answering[0]?.destroyed).toBe(true))
  // That nothing is logged can't be waited for, so a late message gets 100 ms to show up.
  await wait(100)
  expect(log.mock.calls).toEqual([])

  // The handler would have answered this path with 200: the 404 comes from the gateway itself.
  expect((await send('POST', `${base}/v1/files`, {}, auth)).status).toBe(404)
  const list = await fetch(`${base}/v1/models-list`, { headers: auth })
  // `large` says nothing about tools and gets the default, true. `plain` keeps its false, because
  // a model's own fields are spread over the default.
  expect(await list.json()).toEqual([
    { id: 'large', supports_tool_use: true },
    { id: 'plain', supports_tool_use: false },
  ])
})

test('a refusal of the operator’s server is told in a sentence, and its 401 is not the user’s', async () => {
  const refusals = [
    { status: 429, body: { error: { type: 'rate_limit_error', message: 'x'.repeat(500) } } },
    { status: 401, body: { error: { message: 'Bad key' } } },
    { status: 500, body: 'down' },
  ]
  const { base, auth } = await withModels((_, response) => {
    // Each call takes the next refusal, so the calls of `ask` below must keep the order of the
    // array.
    const { status, body } = refusals.shift() ?? { status: 200, body: '' }
    response.writeHead(status, { 'retry-after': '7' }).end(JSON.stringify(body))
  })
  const ask = () => send('POST', `${base}/v1/chat/completions`, {}, auth)
  const limited = await ask()
  expect(limited).toMatchObject({
    status: 429,
    error: { type: 'rate_limit_error', message: 'x'.repeat(280) },
  })
  expect(limited.headers.get('retry-after')).toBe('7')
  expect((await ask()).status).toBe(502)
  // The body is the JSON string "down", which has no `error` to quote, so the gateway writes its
  // own sentence with the status in it.
  expect(await ask()).toMatchObject({ status: 500, error: { message: expect.stringContaining('500') } })
})

test('who was removed from the workspace uses its models no longer, though their key stays the same', async () => {
  const answered: string[] = []
  const { server, idToken, base } = await withModels(async (request, response) => {
    const body = await text(request).catch(() => null)
    // The request has broken off.
    if (body === null) return
    answered.push(body)
    response.end('{}')
  })
  const admin = bearer(idToken)
  const members = `${server.at.pipeline}/workspace/members`
  const invite = { email: 'mia@example.com', role: 'admin' }
  const { id } = (await send('POST', members, invite, admin)).data
  await server.forgot(invite.email)
  const link = server.opened[0]?.split('/').pop()
  const chosen = { link, password: PASSWORD }
  await send('POST', `${server.at.portal}/account/api/password`, chosen, { origin: server.at.portal })
  const mia = bearer((await server.signIn(invite.email)).idToken)
  const { token } = (await send('GET', `${server.at.accounts}/auth/litellm-token`, undefined, mia)).data
  const ask = async () => (await send('POST', `${base}/v1/messages`, {}, bearer(token))).status

  // The invitation and a password don't make her a member yet. Her first call to `/me` does, and
  // the same key then gets a 200.
  expect(await ask()).toBe(403)
  await send('GET', `${server.at.pipeline}/me`, undefined, mia)
  expect(await ask()).toBe(200)

  // This request is on its way for longer than she is a member.
  const late = request(`${base}/v1/messages`, { method: 'POST', headers: bearer(token) })
  // Listening starts before anything is sent, so the answer can't be missed.
  const lateAnswer = once(late, 'response')
  late.write('{"late":')
  // Time for the gateway's first check, which has to pass while she is still a member.
  await wait(100)
  expect((await send('DELETE', `${members}/${id}`, undefined, admin)).status).toBe(204)
  // The end of the body triggers the second check. It fails, so the gateway breaks off its own
  // request and answers 403.
  late.end('true}')
  const [refusal] = await lateAnswer
  refusal.resume()
  // The one body is from the earlier 200. `{"late":true}` never arrived whole.
  expect([refusal.statusCode, answered]).toEqual([403, ['{}']])
  expect(await ask()).toBe(403)
})
