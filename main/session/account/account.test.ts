import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { gate, signInWorld } from './for-tests'

const begin = signInWorld()

/** As the stand-in for the key store does it. */
const sealed = (value: unknown) => `sealed:${Buffer.from(JSON.stringify(value)).toString('base64')}`

test('whoever signs in stays signed in across a restart, until they sign out', async () => {
  const world = await begin()
  let app = await world.start()
  expect(await app.bootstrap()).toEqual({ status: 'unauthenticated', user: null })
  expect(await app.getIdToken()).toBeNull()

  const signedIn = { status: 'authenticated', user: { email: 'ines@example.com', isActive: true } }
  expect(await app.signIn()).toMatchObject({ ok: true, state: signedIn })
  expect(app.changes()).toBe(1)

  // A new start has nothing in memory, so this sign-in can only come from the session file.
  app = await world.start()
  expect(await app.bootstrap()).toMatchObject(signedIn)
  const token = await app.getIdToken()
  const stored = readFileSync(world.sessionFile)
  const me = await fetch(`${world.addresses.PLOVIN_PIPELINE_API_URL}/me`, {
    headers: { authorization: `Bearer ${token}` },
  })
  expect(me.status).toBe(200)
  world.answer('', 'silence')
  // Works without the service: the state was resolved less than five minutes ago, and the token
  // isn't due yet.
  expect([await app.bootstrap(), await app.getIdToken()]).toMatchObject([signedIn, token])
  world.answerAgain()

  await app.shell.ask('auth:logout')
  // Signing out twice is harmless and announces one change, not two.
  await app.shell.ask('auth:logout')
  expect([app.changes(), await app.getIdToken(), existsSync(world.sessionFile)]).toEqual([1, null, false])

  // Somebody who kept a copy of the file gets nowhere with it.
  writeFileSync(world.sessionFile, stored)
  app = await world.start()
  expect(await app.bootstrap()).toEqual({ status: 'unauthenticated', user: null })
  expect(existsSync(world.sessionFile)).toBe(false)
})

test('when the services’ clock is set right, everybody stays signed in', async () => {
  const world = await begin({ signedIn: true })
  const app = await world.start()
  const { call } = await import('../service/client')
  const { api, currentSession } = await import('./session')
  expect(await app.bootstrap()).toMatchObject({ status: 'authenticated' })
  // For the service the token, which lives an hour, is now over, though this computer's clock
  // still counts it as good. The call has to succeed all the same.
  world.setClock(2 * HOUR * 1000)
  expect(await call('GET', '/me')).toMatchObject({ ok: true })
  // Two more hours end the token that replaced it, this time for a request through api.
  world.setClock(4 * HOUR * 1000)
  expect(await api(currentSession(), '/api/auth/me')).toMatchObject({ status: 200 })
})

test('a session that is only for this start forgets an earlier one, too', async () => {
  const world = await begin({ signedIn: true })
  expect(await (await world.start()).signIn(false)).toMatchObject({ ok: true })
  // A file left behind would sign the earlier session in again at the next start.
  expect(existsSync(world.sessionFile)).toBe(false)
})

// The rows get further one by one: no seal at all, a seal with nothing readable behind it, an
// array where an object is due, and a refresh token that is no text.
test.each([
  ['damaged', 'garbage'],
  ['sealed elsewhere', 'sealed:%%%'],
  ['of another form', sealed(['refreshToken'])],
  ['without a token', sealed({ refreshToken: 7 })],
])('a session file that is %s signs nobody in and breaks nothing', async (_, content) => {
  const world = await begin()
  writeFileSync(world.sessionFile, content)
  expect(await (await world.start()).bootstrap()).toEqual({ status: 'unauthenticated', user: null })
})

const HTML = { 'content-type': 'text/html' }

// Columns: title, path that is disturbed, its answer, expected code and wait in ms. A retry-after
// of 120 s gives 120,000 and a ratelimit-reset of 20 s gives 20,000; without a hint it is 30,000.
// The web pages count as unavailable whatever their status: a plain 403 from "me" would mean a
// deactivated account.
test.each([
  ['doesn’t answer', 'token', 'silence', 'network_error', 30_000],
  ['is starting', 'token', { status: 503, headers: { 'retry-after': '120' } }, 'auth_unavailable', 120_000],
  ['is asked too often', 'me', { status: 429, headers: { 'ratelimit-reset': '20' } }, 'rate_limited', 20_000],
  [
    'stands behind the sign-in of a Wi-Fi',
    'token',
    { status: 200, headers: HTML },
    'auth_unavailable',
    30_000,
  ],
  ['stands behind a proxy that refuses', 'me', { status: 403, headers: HTML }, 'auth_unavailable', 30_000],
  ['has lost its settings', 'config/firebase', { status: 404 }, 'config_unavailable', 30_000],
] as const)('while the service %s, nobody is signed out', async (_, path, answer, code, retryAfterMs) => {
  const world = await begin({ signedIn: true })
  world.answer(path, answer)
  const app = await world.start()
  expect(await app.bootstrap()).toMatchObject({ status: 'unavailable', error: { code }, retryAfterMs })
  // When only "me" is disturbed, a token can still be had, so that row is left out.
  if (path !== 'me') await expect(app.getIdToken()).rejects.toThrow(/Plovin sign-in service|settings/)

  world.answerAgain()
  // Succeeds without a new sign-in, which shows that the session was kept while the service was
  // away.
  expect(await app.bootstrap()).toMatchObject({ status: 'authenticated' })
})

// A session that has merely ended gives no error code. A deactivated account does, so that the
// screen can say why: any 403 from "me" except the one asking for a second factor counts as that.
test.each([
  ['the session was ended', 'token', { status: 400 }, undefined],
  ['the token counts no more', 'me', { status: 401 }, undefined],
  ['the account is deactivated', 'me', { status: 403, json: { code: 'X' } }, 'account_disabled'],
  ['the profile says so', 'me', { status: 200, json: { data: { isActive: false } } }, 'account_disabled'],
] as const)('when %s, the user is signed out and the session forgotten', async (_, path, answer, code) => {
  const world = await begin({ signedIn: true })
  world.answer(path, answer)
  const app = await world.start()
  const state = await app.bootstrap()
  expect([state.status, state.error?.code]).toEqual(['unauthenticated', code])
  expect([await app.getIdToken(), existsSync(world.sessionFile)]).toEqual([null, false])
})

test('one renewal serves all who wait for it, and an answer for a session that was left changes nothing', async () => {
  const world = await begin({ signedIn: true })
  const app = await world.start()
  const refused = gate()
  // The refusal is held back until the gate opens, so that a new sign-in can come in between.
  world.answer('token', { status: 400, after: refused.passed })
  const late = [app.bootstrap(), app.bootstrap()]
  await vi.waitFor(() => expect(world.asked).toContain('token'))
  expect(world.asked.filter(path => path === 'token')).toHaveLength(1)

  await app.signIn()
  // The refusal now arrives for the old session. It may clear that one only, not the session that
  // has taken its place.
  refused.open()
  await Promise.all(late)
  expect([await app.getIdToken(), existsSync(world.sessionFile)]).toEqual([expect.any(String), true])
})

test('of two sign-ins at once the later one counts, and only its user is shown', async () => {
  const world = await begin()
  const app = await world.start()
  const slow = gate()
  world.answer('me', { status: 200, json: { data: { email: 'earlier@example.com' } }, after: slow.passed })
  const earlier = app.signIn()
  // By now the earlier attempt has its tokens and has stored its session; only the profile is
  // outstanding. The later one must replace all of that.
  await vi.waitFor(() => expect(world.asked).toContain('me'))
  world.answerAgain()
  expect(await app.signIn()).toMatchObject({ ok: true })
  const { refreshToken } = await app.storedSession()
  slow.open()
  // Its signal was aborted by the later attempt, so failing here skips clearSession and leaves the
  // newer session alone.
  expect(await earlier).toMatchObject({ ok: false, error: { code: 'overtaken' } })
  expect(await app.bootstrap()).toMatchObject({
    status: 'authenticated',
    user: { email: 'ines@example.com' },
  })
  expect((await app.storedSession()).refreshToken).toBe(refreshToken)
})

/**
 * Seconds that a token lives. An earlier test uses it too, which works because test bodies run
 * after the whole module is loaded.
 */
const HOUR = 3600
// Columns: title, how far the wall clock and the uptime move in seconds, and the renewals
// expected. Either clock alone can make a token due: during sleep only the wall clock moves on,
// and after the clock was set back only the uptime tells that an hour has gone.
test.each([
  ['not 90 s before its end', HOUR - 90, HOUR - 90, 0],
  ['but 30 s before', HOUR - 30, HOUR - 30, 1],
  ['after the computer slept', HOUR, 0, 1],
  ['an hour later, though the clock was set back', -24 * HOUR, HOUR, 1],
])('a token is renewed when it is due: %s', async (_, clock, uptime, renewals) => {
  const world = await begin({ signedIn: true })
  const app = await world.start()
  await app.bootstrap()
  // Forgets the requests of the start, so that only a renewal caused by getIdToken is counted.
  world.asked.length = 0
  const now = Date.now()
  const sinceStart = performance.now()
  vi.spyOn(Date, 'now').mockReturnValue(now + clock * 1000)
  vi.spyOn(performance, 'now').mockReturnValue(sinceStart + uptime * 1000)
  expect(await app.getIdToken()).toEqual(expect.any(String))
  vi.restoreAllMocks()
  expect(world.asked.filter(path => path === 'token')).toHaveLength(renewals)
})
