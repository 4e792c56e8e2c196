/*
 * Plays both ends of remote support: a WebSocket client stands in for the application, MCP clients
 * for the assistants. All tests but the last start a whole team server, sign people in and compare
 * the frames that reach the application with what the assistants' tools answer. The last one puts
 * a tunnel straight on a socket, so that it can hold it up at a chosen point. The tests move the
 * server's clock by hand, so expiry and absence need no waiting. Order matters within a test: a
 * frame is taken off its queue once, and the session carries over from step to step.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import type { Role } from '../../common/roles'
import { hashCode } from '../../main/mcp-support/support/support-code'
import { signToken } from '../accounts/tokens'
import { testHouse } from '../for-tests'
import { bearer, PASSWORD, send, testServices } from '../for-tests/server'
import { assistantOf } from '../gateway/for-tests'
import { beginSession } from './sessions'
import { memberOf, openTunnel } from './tunnel'

const CODE = 'PLV-ABCD-2345'
const MINUTE = 60_000
const TOOLS = [
  { name: 'read_log', group: 'diagnostics', description: 'Reads the log.', inputSchema: { type: 'object' } },
]
const GROUPS = { diagnostics: true, pipeline: true, screenshot: true, code: false }
/**
 * What stays the same for each connection. By itself this isn't a valid hello: `Frame` also asks
 * for `codeHash`, `ttlMin` and `idToken`, which are added on sending.
 */
const HELLO = {
  t: 'hello',
  v: 1,
  groups: GROUPS,
  tools: TOOLS,
  app: { version: '1.0.0', platform: 'linux', arch: 'x64' },
}

/** Ines and Rui, both admins, and Mia, who isn't. */
async function teamServer() {
  // Port 0 lets the operating system pick a free port. It is released again before the services
  // start, since they are to listen there themselves. `url` below is put together once and has to
  // hold after a restart too.
  const free = createServer().listen(0, '127.0.0.1')
  await once(free, 'listening')
  const { port } = free.address() as AddressInfo
  await new Promise(resolve => free.close(resolve))
  // The port stays over a restart, as a team's does.
  const server = await testServices({ team: { host: '127.0.0.1', port } })
  const { portal, pipeline } = server.at
  const choose = (link: string, email: string) =>
    send(
      'POST',
      `${portal}/account/api/password`,
      { link: link.split('/').pop(), email, password: PASSWORD },
      { origin: portal },
    )
  const tokenOf = async (name: string): Promise<string> =>
    (await server.signIn(`${name}@example.com`)).idToken
  await choose(server.services.firstLink ?? '', 'ines@example.com')
  const ines = await tokenOf('ines')
  await send('POST', `${pipeline}/workspace`, { name: 'Halden' }, bearer(ines))
  const ids: Record<string, string> = {}
  const invite = async (name: string, role: Role) => {
    const email = `${name}@example.com`
    const { data } = await send('POST', `${pipeline}/workspace/members`, { email, role }, bearer(ines))
    ids[name] = data.id
    const folder = join(server.folder, 'letters')
    // The folder is read anew for each invitation and can hold earlier letters as well, so the
    // right one is found by the address in its text.
    const letters = readdirSync(folder).map(file => readFileSync(join(folder, file), 'utf8'))
    const letter = letters.find(text => text.includes(email)) ?? ''
    await choose(/http\S+\/account\/password\/\S+/.exec(letter)?.[0] ?? '', email)
    await send('GET', `${pipeline}/me`, undefined, bearer(await tokenOf(name)))
  }
  await invite('rui', 'admin')
  await invite('mia', 'product_builder')
  return {
    server,
    tokenOf,
    changeRole: (name: string, role: Role) =>
      send('PATCH', `${pipeline}/workspace/members/${ids[name]}`, { role }, bearer(ines)),
    remove: (name: string) =>
      send('DELETE', `${pipeline}/workspace/members/${ids[name]}`, undefined, bearer(ines)),
    assistant: (name: string) => assistantOf(server.services.addresses, { email: `${name}@example.com` }),
    // Moves only the server's clock. The time that a call waits for its answer is counted by a
    // real timer, so a jump here doesn't end a pending call.
    later: (ms: number) => {
      server.clock.now = new Date(server.clock.now.getTime() + ms)
    },
    url: `${server.at.accounts.replace('http', 'ws')}/support/tunnel`,
  }
}

type Team = Awaited<ReturnType<typeof teamServer>>

/** The application's end, as far as a server sees it. */
async function application(team: Team, token: string, { code = CODE, ttlMin = 60 } = {}) {
  // The upgrade answers 400 to any other subprotocol, before it looks at the token.
  const socket = new WebSocket(team.url, 'plovin-support.v1', { headers: bearer(token) })
  onTestFinished(() => socket.terminate())
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they are about
  const frames: any[] = []
  // Does nothing until `next` waits, which puts its own resolver here. There is room for one
  // waiter, so two calls of `next` mustn't wait at the same time.
  let arrived = () => {}
  socket.on('message', data => {
    frames.push(JSON.parse(String(data)))
    arrived()
  })
  // Listens from the start, because a close that came before anyone listened would be missed.
  // Gives the close code, by which the tests tell one refusal from another.
  const closed = once(socket, 'close').then(([code]) => code)
  const tell = (frame: object) => socket.send(JSON.stringify(frame))
  await once(socket, 'open')
  tell({ ...HELLO, codeHash: hashCode(code), ttlMin, idToken: token })
  return {
    tell,
    closed,
    drop: () => socket.terminate(),
    async next() {
      // Frames that came earlier are handed out first, in their order. A test must therefore take
      // each frame it causes, or a later `next` gets the old one.
      while (frames.length === 0) await new Promise<void>(resolve => (arrived = resolve))
      return frames.shift()
    },
  }
}

/**
 * A tool that refuses answers with `isError`, while a tool that this person isn't offered makes
 * the call reject. The tests tell these two apart.
 */
const use = async (client: Client, name: string, args: Record<string, unknown> = {}) => {
  const { isError, content } = await client.callTool({ name, arguments: args })
  return { isError, content: content as { type: string; text: string }[] }
}

test('an admin who was told the code looks on, alone, and the user hears of them first', async () => {
  const team = await teamServer()
  const { tokenOf, assistant, later, server } = team
  const ines = await application(team, await tokenOf('ines'))
  expect(await ines.next()).toEqual({ t: 'ready', expiresAt: '2030-01-07T10:00:00.000Z' })

  const [rui, other, mia] = await Promise.all([assistant('rui'), assistant('ines'), assistant('mia')])
  const names = async (client: Client) => (await client.listTools()).tools.map(({ name }) => name)
  const all = ['support_connect', 'support_list_tools', 'support_call', 'support_disconnect']
  expect([await names(rui), await names(mia)]).toEqual([all, []])
  await expect(use(mia, 'support_connect', { code: CODE })).rejects.toThrow('no tool')

  const read = () => use(rui, 'support_call', { tool: 'read_log', arguments: { lines: 5 } })
  expect(await read()).toMatchObject({ isError: true })
  // One digit differs, so the hash fits no session. The next line types the right code in lower
  // case and with other separators, which `normalizeCode` evens out before hashing.
  expect(await use(rui, 'support_connect', { code: 'PLV-ABCD-2346' })).toMatchObject({ isError: true })
  const { content } = await use(rui, 'support_connect', { code: 'plv abcd2345' })
  expect(JSON.parse(content[0]?.text ?? '')).toEqual({ groups: GROUPS, tools: TOOLS })
  const staff = { name: 'Rui', email: 'rui@example.com' }
  expect(await ines.next()).toEqual({ t: 'attached', staff, at: server.clock.now.toISOString() })

  const taken = await use(other, 'support_connect', { code: CODE })
  expect(taken.content[0]?.text).toMatch(/^Somebody else/)

  // Whatever comes back arrives as it was, however long it is.
  const answer = [
    { type: 'text', text: `ü \\ "${'log – '.repeat(15_000)}` },
    { type: 'image', mimeType: 'image/png', data: 'AAAA'.repeat(50_000) },
  ]
  // Goes through both forms of a result. The first is large: 15,000 times 6 characters make 90,000
  // of text, and the image adds 200,000. The second comes out as code and message joined in one
  // text.
  for (const reply of [
    { ok: true, content: answer },
    { ok: false, error: { code: 'permission_off', message: 'Project files are off.' } },
  ]) {
    // Not awaited yet: it can't settle before the application has replied, which happens further
    // down. The reply must carry the id of the call, as the waiting promise is looked up by it.
    const reading = read()
    const call = await ines.next()
    expect(call).toEqual({
      t: 'call',
      id: expect.any(String),
      tool: 'read_log',
      args: { lines: 5 },
    })
    ines.tell({ t: 'result', id: call.id, ...reply })
    const { isError, content } = await reading
    if (reply.ok) expect(content).toEqual(answer)
    else expect([isError, content[0]?.text]).toEqual([true, 'permission_off: Project files are off.'])
  }

  // An assistant that is closed takes its question back.
  const impatient = await assistant('rui')
  await use(rui, 'support_disconnect')
  expect(await ines.next()).toMatchObject({ t: 'detached' })
  await use(impatient, 'support_connect', { code: CODE })
  expect(await ines.next()).toMatchObject({ t: 'attached', staff })
  const dropped = use(impatient, 'support_call', { tool: 'read_log' }).catch(() => 'dropped')
  const { id } = await ines.next()
  await impatient.close()
  // Closing the client aborts the signal of the call. The timer then gives null, the race ends
  // without an answer, and the server sends the cancel with the id of that call.
  expect([await dropped, await ines.next()]).toEqual(['dropped', { t: 'cancel', id }])
  // Both assistants are Rui's, but a helper is known by the sign-in and not by the person. The
  // closed one never left, so it keeps the place until it counts as away, after 10 minutes.
  expect((await use(rui, 'support_connect', { code: CODE })).content[0]?.text).toMatch(/^Somebody else/)
  later(11 * MINUTE)
  await use(rui, 'support_connect', { code: CODE })
  expect(await ines.next()).toMatchObject({ t: 'attached', staff })

  expect(await use(rui, 'support_disconnect')).toMatchObject({ content: [{ text: 'Disconnected.' }] })
  expect(await ines.next()).toMatchObject({ t: 'detached' })
  expect(await read()).toMatchObject({ isError: true })
  await use(other, 'support_connect', { code: CODE })
  expect(await ines.next()).toMatchObject({ t: 'attached', staff: { name: 'Ines' } })
  // Who asks for nothing any more has left, and makes room.
  later(11 * MINUTE)
  ines.tell({ t: 'ping', n: 1 })
  // The pong comes first, so it is the ping and not the jump of the clock that brings the notice.
  expect([await ines.next(), await ines.next()]).toMatchObject([{ t: 'pong' }, { t: 'detached' }])
  expect(await use(other, 'support_list_tools')).toMatchObject({ isError: true })

  // Who is no admin any more is out with the next call.
  await use(rui, 'support_connect', { code: CODE })
  expect(await ines.next()).toMatchObject({ t: 'attached', staff })
  expect((await team.changeRole('rui', 'reviewer')).status).toBe(200)
  await expect(read()).rejects.toThrow('no tool')
  ines.tell({ t: 'ping', n: 2 })
  expect([await ines.next(), await ines.next()]).toMatchObject([{ t: 'pong' }, { t: 'detached' }])

  ines.tell({ t: 'bye', reason: 'user_ended' })
  // Nothing answers a bye, so this asks again until the session has ended. A round that comes too
  // early may still succeed and is simply repeated.
  await expect.poll(() => use(other, 'support_connect', { code: CODE })).toMatchObject({ isError: true })
})

test('a session goes on over a restart of the server, but never longer than first said', async () => {
  const team = await teamServer()
  const { server, later } = team
  const token = await team.tokenOf('ines')
  // Asks for 240 minutes and gets the longest allowed, 60. The clock starts at 09:00, hence the
  // end at 10:00.
  const first = await application(team, token, { ttlMin: 240 })
  expect(await first.next()).toMatchObject({ expiresAt: '2030-01-07T10:00:00.000Z' })
  const rui = await team.assistant('rui')
  await use(rui, 'support_connect', { code: CODE })
  const { at } = await first.next()

  const reading = use(rui, 'support_call', { tool: 'read_log' })
  // Waits until the call has reached the application, so that the restart really meets it halfway.
  expect(await first.next()).toMatchObject({ t: 'call' })
  const [answer] = await Promise.all([reading, server.restart()])
  expect(answer.content[0]?.text).toMatch(/^not_connected/)
  expect(await first.closed).toBe(1006)
  expect(await use(rui, 'support_list_tools')).toMatchObject({ isError: true })

  later(5 * MINUTE)
  // At 09:05, 60 minutes would last until 10:05. The code is the same, so the earlier end of 10:00
  // wins. The helper is carried over as well, with the time they began, so Rui needn't connect
  // again.
  const again = await application(team, token, { ttlMin: 60 })
  expect(await again.next()).toEqual({ t: 'ready', expiresAt: '2030-01-07T10:00:00.000Z', resumed: true })
  expect(await again.next()).toMatchObject({ t: 'attached', at })
  expect((await use(rui, 'support_list_tools')).isError).toBeUndefined()

  // Another member who has heard the code can't put their own application in the place.
  const mia = await application(team, await team.tokenOf('mia'))
  expect(await mia.closed).toBe(4409)

  later(54 * MINUTE)
  const renewed = await team.tokenOf('ines')
  again.tell({ t: 'auth', idToken: renewed })
  // It was 09:59 when the new token was sent, and is 10:01 now. A fresh sign-in doesn't prolong
  // the session, and its code stays refused afterwards. Only another code begins a new one.
  later(2 * MINUTE)
  again.tell({ t: 'ping', n: 1 })
  expect(await again.closed).toBe(4410)
  expect(await (await application(team, renewed)).closed).toBe(4410)
  const next = await application(team, renewed, { code: 'PLV-ABCD-2346' })
  expect(await next.next()).toMatchObject({ t: 'ready' })

  // At another computer she gets a code of her own, and the first one ends.
  const elsewhere = await application(team, renewed, { code: 'PLV-ABCD-2347' })
  expect(await elsewhere.next()).toMatchObject({ t: 'ready' })
  // An account has one session, so the hello from elsewhere has overwritten this one.
  expect(await next.next()).toEqual({ t: 'end', reason: 'replaced' })
  elsewhere.tell({ t: 'auth', idToken: await team.tokenOf('mia') })
  expect(await elsewhere.closed).toBe(4401)
})

test('only the tunnel is opened, and only for members', async () => {
  const team = await teamServer()
  const token = await team.tokenOf('ines')
  const refusalOf = async (url: string, headers = {}) => {
    const socket = new WebSocket(url, 'plovin-support.v1', { headers })
    // An error event that nobody listens to would throw, and `once` stops listening as soon as the
    // response is there.
    socket.on('error', () => {})
    const [, refusal] = await once(socket, 'unexpected-response')
    refusal.destroy()
    return refusal.statusCode
  }
  // The token is good here, so it is the path alone that is refused.
  expect(await refusalOf(`${team.url}s`, bearer(token))).toBe(404)
  expect(await refusalOf(team.url)).toBe(401)
  expect(await refusalOf(team.url, bearer(`${token}x`))).toBe(401)

  const left = await team.tokenOf('mia')
  const mia = await application(team, left)
  expect(await mia.next()).toMatchObject({ t: 'ready' })
  expect((await team.remove('mia')).status).toBe(204)
  // The token is the one from before the removal. Membership is looked up again, both on an open
  // connection and for a new one.
  mia.tell({ t: 'ping', n: 1 })
  expect(await mia.closed).toBe(4401)
  expect(await refusalOf(team.url, bearer(left))).toBe(401)
})

test('an application that sends faster than it is heard has to wait', async () => {
  const { house, workspace, member } = await testHouse()
  await member(await workspace('Home'), 'admin')
  const { user_id: id, id: sessionId } = await house.db
    .selectFrom('sessions')
    .selectAll()
    .executeTakeFirstOrThrow()
  const idToken = await signToken(house, { id, email: '', displayName: '' }, sessionId)
  const holder = await memberOf(house, `Bearer ${idToken}`)
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  onTestFinished(() => void sockets.close())
  await once(sockets, 'listening')

  // The server is busy with the connection from before.
  const before = { id: 'before', server: 'elsewhere' }
  // Leaves a former connection in the session, so that the hello below has one to notify. That
  // notice goes through `refreshHelperAt`, which hangs until `hear` is called.
  await beginSession(house, id, { codeHash: hashCode(CODE) ?? '', ttlMin: 60, tunnel: before })
  let hear = () => {}
  const busy = new Promise<void>(resolve => {
    hear = resolve
  })
  // Listens before the client connects, or the connection could come unnoticed.
  const opened = once(sockets, 'connection').then(([socket]) =>
    openTunnel(house, socket, holder!, { server: 'here', refreshHelperAt: () => busy }),
  )
  const socket = new WebSocket(`ws://127.0.0.1:${(sockets.address() as AddressInfo).port}`)
  await once(socket, 'open')
  const tunnel = await opened
  socket.send(JSON.stringify({ ...HELLO, codeHash: hashCode(CODE), ttlMin: 60, idToken }))
  // `Frame` drops fields it doesn't know, so this stays a valid ping in spite of its 65,536 extra
  // characters. A thousand of them make over 65 million, far more than the buffers on the way take
  // in. What is left over shows in `bufferedAmount`.
  const ping = JSON.stringify({ t: 'ping', n: 1, more: 'x'.repeat(64 * 1024) })
  for (let sent = 0; sent < 1000; sent++) socket.send(ping)
  await sleep(500)
  expect(socket.bufferedAmount).toBeGreaterThan(0)
  socket.terminate()
  // Lets the held-up hello go on before the wait for the tunnel's end, which could otherwise last
  // for good.
  hear()
  await tunnel.closed
})
