/*
 * Tests the services as a whole, over HTTP and bare connections: signing in, sessions, keys,
 * ports, restarts and closing. Each test begins with a server from testServices. Within a test the
 * order counts: a sign-in makes an account only until the workspace exists, and after a restart
 * the addresses have to be read again. Where a start is expected to fail, the test then puts the
 * files back and starts once more, which shows that the failure kept neither the folder's lock nor
 * the data from the next start.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { bearer, PASSWORD, send, testServices } from './for-tests/server'

test('the first person signs in with a password of their own and creates the workspace', async () => {
  const server = await testServices()
  expect(await server.signIn('ines@example.com', 'short')).toMatchObject({
    status: 400,
    error: { message: 'MISSING_PASSWORD' },
  })
  // The token for this address must be refused once the right one has signed in, so the 401 is
  // asked for only after that.
  const mistyped = await server.signIn('inse@example.com')
  const ines = await server.signIn(' Ines.Halden@Example.com ')
  expect(ines).toMatchObject({ status: 200, expiresIn: '3600' })
  expect(
    (await send('GET', `${server.at.accounts}/auth/me`, undefined, bearer(mistyped.idToken))).status,
  ).toBe(401)

  const auth = bearer(ines.idToken)
  expect((await send('GET', `${server.at.accounts}/auth/me`, undefined, auth)).data).toMatchObject({
    email: 'ines.halden@example.com',
    displayName: 'Ines Halden',
    isActive: true,
    twoFactorEnabled: false,
  })
  expect((await send('GET', `${server.at.pipeline}/me`, undefined, auth)).data).toMatchObject({
    workspace: null,
    access: { status: 'setup_required' },
  })
  // A double click makes one workspace.
  const created = await Promise.all(
    [1, 2].map(() => send('POST', `${server.at.pipeline}/workspace`, { name: ' Halden ' }, auth)),
  )
  // Either request may win, so the statuses are sorted before they are compared.
  expect(created.map(answer => answer.status).sort()).toEqual([201, 409])
  expect((await send('GET', `${server.at.pipeline}/me`, undefined, auth)).data).toMatchObject({
    workspace: { name: 'Halden', updatedAt: null },
    membership: { role: 'admin' },
    access: { status: 'ready' },
    permissions: { canManageMembers: true },
    workspaces: [{ isOwner: true, isCurrent: true, available: true }],
  })

  // The mask keeps the rights of the group and of others: 0o644 leaves 0o044 and is listed, 0o600
  // leaves 0 and isn't. Empty files give nothing away and don't count.
  const readable = readdirSync(server.folder).filter(file => {
    const { mode, size } = statSync(join(server.folder, file))
    return size > 0 && mode & 0o077
  })
  expect(readable).toEqual([])

  // From now on a sign-in makes nothing.
  for (const [email, password] of [
    ['somebody@example.com', PASSWORD],
    ['ines.halden@example.com', 'not this one'],
  ] as const) {
    // An unknown address and a wrong password get the same answer, so it doesn't tell who has an
    // account.
    expect((await server.signIn(email, password)).error?.message).toBe('INVALID_LOGIN_CREDENTIALS')
  }
})

test('nobody else can claim a new server', async () => {
  const server = await testServices()
  const { PLOVIN_B2C_URL: base, PLOVIN_FIREBASE_IDENTITY_URL: identity } = server.services.addresses
  const path = '/accounts:signInWithPassword?key=k'
  const claim = { email: 'thief@example.com', password: PASSWORD }
  const json = { 'content-type': 'application/json' }
  const text = JSON.stringify(claim)
  const raw = (address: string, headers: Record<string, string>, body = text) =>
    new Promise<number | undefined>((resolve, reject) => {
      request(address, { method: 'POST', headers }, response => {
        // Unless the body is read, “end” never comes and the promise stays open.
        response.resume().on('end', () => resolve(response.statusCode))
      })
        .on('error', reject)
        .end(body)
    })

  // An embedded server puts 16 random bytes, as 32 hex digits, into the path for signing in.
  // Neither a path without them nor one with other digits is found.
  expect(await raw(`${base}/identity/v1${path}`, json)).toBe(404)
  expect(await raw(`${base}/identity/${'0'.repeat(32)}/v1${path}`, json)).toBe(404)
  // From here on the path is the right one, and the headers alone must get the request refused.
  expect(await raw(identity + path, { ...json, origin: 'https://thief.example' })).toBe(403)
  expect(await raw(identity + path, { ...json, origin: 'null' })).toBe(403)
  expect(await raw(identity + path, { ...json, host: 'thief.example' })).toBe(421)
  // Browsers let a page send this content type, and that of forms below, to another origin without
  // asking first.
  expect(await raw(identity + path, { 'content-type': 'text/plain' })).toBe(400)
  const form = new URLSearchParams(claim).toString()
  expect(await raw(identity + path, { 'content-type': 'application/x-www-form-urlencoded' }, form)).toBe(400)
  // The account pages are open to every program here, and make no accounts.
  const asPage = { origin: server.at.portal }
  expect((await send('POST', `${server.at.portal}/account/api/sign-in`, claim, asPage)).status).toBe(409)

  const ines = await server.signIn('ines@example.com')
  await send('POST', `${server.at.pipeline}/workspace`, { name: 'Halden' }, bearer(ines.idToken))
  expect((await server.signIn(claim.email)).error?.message).toBe('INVALID_LOGIN_CREDENTIALS')
})

test('a session outlasts its renewals and the restart of the server, until it is signed out', async () => {
  const server = await testServices()
  const first = await server.signIn('ines@example.com')
  const second = await server.signIn('ines@example.com')
  const port = new URL(server.at.accounts).port
  const identity = server.services.addresses.PLOVIN_FIREBASE_IDENTITY_URL

  // Several parts of the application renew at once, and a stored session still has the token of its sign-in.
  const renewed = await Promise.all([1, 2, 3].map(() => server.renew(first.refreshToken)))
  // Renewing gives back the same refresh token. If it were replaced, the first of the three
  // answers would make the token of the other two worthless.
  expect(renewed.map(answer => answer.refresh_token)).toEqual([1, 2, 3].map(() => first.refreshToken))

  await server.restart()
  expect(new URL(server.at.accounts).port).toBe(port)
  // The port is remembered in the folder, while the path for signing in is drawn anew at each
  // start.
  expect(server.services.addresses.PLOVIN_FIREBASE_IDENTITY_URL).not.toBe(identity)
  const again = await server.renew(first.refreshToken)
  expect(again).toMatchObject({ status: 200, expires_in: '3600' })

  await send('POST', `${server.at.accounts}/auth/logout`, undefined, bearer(again.id_token))
  // Signing out ends the whole session: its refresh token, and also the ID token that was renewed
  // a moment ago and hasn't run out. The second session of the same person goes on.
  expect((await server.renew(first.refreshToken)).status).toBe(400)
  expect((await send('GET', `${server.at.accounts}/auth/me`, undefined, bearer(again.id_token))).status).toBe(
    401,
  )
  expect((await server.renew(second.refreshToken)).status).toBe(200)
})

test('a person’s gateway key never changes', async () => {
  const server = await testServices()
  // Signs in anew each time, so the key is compared across sessions and not just read twice in
  // one.
  const key = async () => {
    const { idToken } = await server.signIn('ines@example.com')
    return (await send('GET', `${server.at.accounts}/auth/litellm-token`, undefined, bearer(idToken))).data
      .token
  }
  const first = await key()
  expect(first).toMatch(/^plv-usr_/)
  await server.restart()
  expect(await key()).toBe(first)
})

test('a remembered port that is taken meanwhile is given up', async () => {
  const server = await testServices()
  const port = Number(new URL(server.at.accounts).port)
  // The services have to let go of the port before another server can take it.
  await server.services.close()
  const other = createServer().listen(port, '127.0.0.1')
  await once(other, 'listening')
  try {
    await server.restart()
    expect(Number(new URL(server.at.accounts).port)).not.toBe(port)
    expect((await send('GET', `${server.at.pipeline}/health`)).status).toBe(200)
  } finally {
    // Frees the port even when an expectation above fails.
    other.close()
  }
})

test('a second server on the folder, or damaged keys, stop the start and leave everything as it is', async () => {
  const server = await testServices()
  const { startServices } = await import('./index')
  await expect(startServices({ folder: server.folder })).rejects.toThrow('is in use by another')
  // The refused start must not disturb the server that holds the folder.
  expect((await send('GET', `${server.at.pipeline}/health`)).status).toBe(200)

  // The lock is taken before the keys are read, so with the first server still running the next
  // start would fail at the lock and never reach the damaged file.
  await server.services.close()
  const keys = join(server.folder, 'keys.json')
  const good = readFileSync(keys, 'utf8')
  writeFileSync(keys, good.slice(0, 20))
  await expect(startServices({ folder: server.folder })).rejects.toThrow(`${keys} is damaged`)
  // The damaged file must stay as it was: new keys written over it would end the chance to repair
  // it.
  expect(readFileSync(keys, 'utf8')).toBe(good.slice(0, 20))
  writeFileSync(keys, good)
  await server.restart()
})

test.each(['keys.json', 'gateway-key.json'])(
  'a team’s server doesn’t go on with another %s than its data was begun with',
  async file => {
    const server = await testServices({ team: { host: '127.0.0.1', port: 0 } })
    const place = join(server.folder, file)
    const key = readFileSync(place)
    rmSync(place)
    await expect(server.restart()).rejects.toThrow(`begun with another ${file}`)
    // The same bytes put back are enough, so the refused start has changed nothing that the data
    // depends on.
    writeFileSync(place, key)
    await server.restart()
  },
)

test('closing finishes the request that is under way and leaves no connection', async () => {
  const server = await testServices()
  const port = Number(new URL(server.at.accounts).port)
  // This connection never sends anything, so closing can't wait for a request on it and has to end
  // it.
  const unused = connect(port, '127.0.0.1')
  await once(unused, 'connect')

  const body = JSON.stringify({ email: 'ines@example.com' })
  const sending = request(server.services.addresses.PLOVIN_PASSWORD_RESET_URL ?? '', {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'content-length': body.length, connection: 'keep-alive' },
  })
  // The head promises the whole length but only ten bytes follow, which keeps this request under
  // way.
  sending.write(body.slice(0, 10))
  // The request's head has arrived once the server answers a later request.
  await send('GET', `${server.at.pipeline}/health`)
  // Not awaited yet: closing waits for the request, whose rest is sent only below. Awaiting it
  // here would use up the five seconds of patience.
  const closed = server.services.close()
  // Listens before anything else is awaited, as the event could otherwise pass unnoticed.
  const gone = once(unused, 'close')
  sending.end(body.slice(10))
  const [response] = await once(sending, 'response')
  expect(response.statusCode).toBe(200)
  response.resume()
  await Promise.all([closed, gone])
  await expect(fetch(`${server.at.pipeline}/health`)).rejects.toThrow()
  await server.restart()
})

test('a connection has a few requests waiting, and not thousands', async () => {
  const { services } = await testServices()
  const { host, port } = new URL(services.addresses.PLOVIN_B2C_URL)
  const ask = async (times: number) => {
    // Without a listener, an error on the socket would end the test run. The loop that reads below
    // still fails by it.
    const socket = connect(Number(port), '127.0.0.1').on('error', () => {})
    const one = `GET /api/config/installation HTTP/1.1\r\nhost: ${host}\r\n`
    // Sends all requests at once, without waiting for answers. The last one asks to close the
    // connection, which ends the loop below: for 5, four plain ones and one with “connection:
    // close”.
    socket.write(`${`${one}\r\n`.repeat(times - 1)}${one}connection: close\r\n\r\n`)
    let text = ''
    for await (const part of socket.setEncoding('utf8')) text += part
    return text.match(/HTTP\/1\.1 200/g)?.length ?? 0
  }
  expect(await ask(5)).toBe(5)
  // The server may cut the connection, which makes reading fail and counts as 0, or answer a few.
  // Both are fine, as long as it doesn't work through the thousand.
  expect(await ask(1000).catch(() => 0)).toBeLessThan(20)
})
