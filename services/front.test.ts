/*
 * Exercises the running services over real connections: what they tell clients, and how they treat
 * requests that are too large, unfinished, abandoned or no longer authorized. Each test starts an
 * installation of its own through `testServices`, which also removes it afterwards. Plain cases
 * use `fetch` or `send`; where a body has to stop halfway, Node's `request` writes part of it and
 * keeps the connection open. In runs on PostgreSQL, requests alternate between two processes, so
 * the expectations have to hold whichever one answers.
 */
import { once } from 'node:events'
import { type ClientRequest, request } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { findTeamServer } from '../main/team-server'
import { bearer, PASSWORD, send, testServices } from './for-tests/server'

// Port 0 lets the system choose, so the page is the only place this test takes the address from.
test('an invited colleague finds what connects their application to the team’s server', async () => {
  const { services } = await testServices({ team: { host: '127.0.0.1', port: 0 } })
  const docs = await (await fetch(services.addresses.PLOVIN_DOCS_URL)).text()
  // The page shows the command twice, for a POSIX shell first and then for PowerShell with quotes
  // around the address. `exec` takes the first match, so swapping them on the page would capture
  // the quotes as well.
  const env = { PLOVIN_SERVICES_ADDRESS: /PLOVIN_SERVICES_ADDRESS=(\S+) npm start/.exec(docs)?.[1] }
  // Fills in `env` itself, which is why the object is compared afterwards and not a return value.
  findTeamServer(env)
  expect(env).toMatchObject(services.addresses)
})

test('the small services answer what their clients expect', async () => {
  const server = await testServices()
  const { PLOVIN_RELEASES_URL, PLOVIN_FIREBASE_SDK_URL, PLOVIN_DOCS_URL } = server.services.addresses

  // Up to date: the newest release is the one that asks.
  const asker = { 'user-agent': 'PlovinArbenza/1.4.0-beta.1 (darwin; arm64; beta)' }
  const version = await fetch(`${PLOVIN_RELEASES_URL}/plovin-arbenza-client/preview/version.json`, {
    headers: asker,
  })
  // Version and architecture both come from the `user-agent` above, so the answer names the
  // release the asker already runs.
  const installer = 'plovin-arbenza-1.4.0-beta.1-arm64.zip'
  expect(await version.json()).toEqual({ mac: { current_version: installer, beta_channel: installer } })

  // The application's sign-in page has an origin of its own.
  const script = await fetch(`${PLOVIN_FIREBASE_SDK_URL}/firebase-auth.js`, {
    headers: { origin: 'http://127.0.0.1:9' },
  })
  expect(script.headers.get('access-control-allow-origin')).toBe('*')
  expect(script.headers.get('content-type')).toContain('text/javascript')
  // Imported from a `data:` address, the script has no location to resolve relative imports
  // against, so it has to be complete in itself.
  const library = await import(`data:text/javascript,${encodeURIComponent(await script.text())}`)
  const signingIn = library.signInWithPopup(library.getAuth({}), new library.GoogleAuthProvider())
  await expect(signingIn).rejects.toMatchObject({ code: 'auth/operation-not-allowed' })

  const docs = await (await fetch(PLOVIN_DOCS_URL)).text()
  expect(docs).toContain('How it works')
  expect(docs).not.toContain('/identity/')

  const tunnel = new WebSocket(
    `${server.at.accounts}/support/tunnel`.replace('http', 'ws'),
    'plovin-support.v1',
  )
  // Without a listener, an `error` event during the teardown would be thrown and fail the test.
  tunnel.on('error', () => {})
  const [, refusal] = await once(tunnel, 'unexpected-response')
  expect(refusal.statusCode).toBe(404)
  refusal.destroy()
})

test('a body that is too large is refused', async () => {
  const server = await testServices()
  const body = { email: 'x'.repeat(2 * 1024 * 1024) }
  expect((await send('POST', `${server.at.accounts}/auth/forgot-password`, body)).status).toBe(413)
})

/** As some proxies pass on what they get: without its length. Never ends by itself. */
function inParts(text: string, more = '') {
  // A stream has no known length, so `fetch` sends it in chunks without `content-length`. With no
  // `more` it closes after `text`; otherwise `pull` adds another piece whenever the reader wants
  // one, and it never closes.
  const parts = new ReadableStream({
    start(body) {
      body.enqueue(Buffer.from(text))
      if (!more) body.close()
    },
    pull: body => (more ? body.enqueue(Buffer.from(more)) : undefined),
  })
  // Node's `fetch` demands `duplex: 'half'` for a streamed body.
  return { method: 'POST', body: parts, duplex: 'half' } as RequestInit
}

test('a request that doesn’t say its length is read as far as others may be', async () => {
  const { services, at } = await testServices()
  const headers = { 'content-type': 'application/json' }
  const signIn = `${services.addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword?key=k`
  const given = JSON.stringify({ email: 'ines@example.com', password: PASSWORD })
  const { idToken } = await (await fetch(signIn, { ...inParts(given), headers })).json()
  const asInes = { ...headers, ...bearer(idToken) }
  // About 20 kB of JSON, mostly trailing spaces. The 201 shows that it was read to its end and
  // that the spaces don't count against the name, since 20,000 letters get a 400 in the next test.
  const name = JSON.stringify({ name: 'H'.repeat(100) + ' '.repeat(20_000) })
  expect((await fetch(`${at.pipeline}/workspace`, { ...inParts(name), headers: asInes })).status).toBe(201)

  // The server may close the connection while the body is still being sent, and then `fetch`
  // rejects without a status. Both outcomes count as the refusal.
  const endless = (address: string) =>
    fetch(address, { ...inParts('{"by":"', 'x'.repeat(64 * 1024)), headers: asInes }).then(
      ({ status }) => status,
      () => 413,
    )
  expect(await endless(signIn)).toBe(413)
  expect(await endless(`${at.pipeline}/team/first`)).toBe(413)
})

test('nobody fills the server’s memory with what they send', async () => {
  const server = await testServices()
  const { idToken } = await server.signIn('ines@example.com')
  const address = `${server.at.pipeline}/workspace`
  // Announces 16 MiB, of which `holdOneMore` sends a single byte, so the server is left expecting
  // the rest.
  const headers = { ...bearer(idToken), 'content-length': String(16 * 1024 * 1024) }
  const held: ClientRequest[] = []
  // Too long to be accepted, so a request that gets through ends in 400 and creates no workspace.
  // That tells it apart from the 429.
  const name = { name: 'x'.repeat(20_000) }
  const status = async () => (await send('POST', address, name, bearer(idToken))).status
  const holdOneMore = () => {
    const one = request(address, { method: 'POST', headers })
    one.on('error', () => {}).write('{')
    held.push(one)
  }
  // Every attempt adds one held request before asking again, so the test needn't know how many it
  // takes.
  await expect
    .poll(() => {
      holdOneMore()
      return status()
    })
    .toBe(429)
  // Polled because the server notices the closed connections a little later.
  for (const one of held) one.destroy()
  await expect.poll(status).toBe(400)
})

test('whose session has ended while their request was on its way isn’t let in any more', async () => {
  const { at, signIn } = await testServices()
  const signedIn = async () => bearer((await signIn('ines@example.com')).idToken)
  const stolen = await signedIn()
  const members = `${at.pipeline}/workspace/members`
  expect((await send('POST', `${at.pipeline}/workspace`, { name: 'Home' }, stolen)).status).toBe(201)

  const invite = JSON.stringify({ email: 'friend@example.com', role: 'admin' })
  const headers = { ...stolen, 'content-type': 'application/json', 'content-length': String(invite.length) }
  // Declares all 45 bytes but sends 9 before the logout and 36 after it, so the session ends
  // between the head and the end of the body.
  const late = request(members, { method: 'POST', headers })
  const answered = once(late, 'response')
  late.write(invite.slice(0, 9))
  // The server has the head of the request by then.
  await wait(100)
  expect((await send('POST', `${at.accounts}/auth/logout`, {}, stolen)).status).toBe(200)
  late.end(invite.slice(9))
  const [answer] = await answered
  // Discards the unread body so that the connection can finish.
  answer.resume()
  expect(answer.statusCode).toBe(401)

  // Large requests would take up what the person themselves may send, so these aren't even waited for.
  const large = { ...stolen, 'content-length': String(16 * 1024 * 1024) }
  const held = request(members, { method: 'POST', headers: large })
  held.on('error', () => {}).write('{')
  const [refusal] = await once(held, 'response')
  expect(refusal.statusCode).toBe(401)
  held.destroy()
  // Needs a new sign-in, as the logout ended the first session. One member means that the late
  // invite wasn't stored.
  expect((await send('GET', members, undefined, await signedIn())).data).toHaveLength(1)
})

test('clients that hang up say nothing of the server, and aren’t logged', async () => {
  const { at, signIn } = await testServices()
  const auth = bearer((await signIn('ines@example.com')).idToken)
  const log = vi.spyOn(console, 'error')
  const places = [
    `${at.pipeline}/workspace`,
    `${at.accounts}/auth/2fa/verify`,
    `${at.accounts}/auth/sso/discover`,
    `${at.portal}/api/sign-in`,
  ]
  for (const place of places) {
    // Both ways to leave a body unfinished: fewer bytes than declared, and chunks without a last
    // one.
    for (const length of [{ 'content-length': '90' }, { 'transfer-encoding': 'chunked' }]) {
      const headers = { ...auth, 'content-type': 'application/json', ...length }
      const asked = request(place, { method: 'POST', headers })
      asked.on('error', () => {}).write('{')
      await wait(50)
      asked.destroy()
    }
  }
  // Leaves time for errors that would be logged after the last connection is gone.
  await wait(200)
  expect(log.mock.calls).toEqual([])
})

// `%00` in a path and `\0` in a JSON field are two ways in for the same character. The first
// request carries no token and still gets 400.
test('a NUL character is refused before a database fails on it', async () => {
  const { services, signIn } = await testServices()
  const answer = await fetch(`${services.addresses.PLOVIN_PIPELINE_API_URL}/projects/%00`)
  expect(answer.status).toBe(400)
  expect(await signIn('ines\0@example.com')).toMatchObject({ error: { message: 'INVALID_EMAIL' } })
})
