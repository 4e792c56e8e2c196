/*
 * Drives the sign-in from outside: the tests send requests over the application's channels, such
 * as "auth:2fa-verify", and check the replies, the state after `bootstrap`, the log and the
 * recommended ways to sign in. Where a case needs a certain reply from a service, `world.answer`
 * sets it before the request is made. The first four tests each begin a world of their own, while
 * the cases of the last group share one started app.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { hashOf } from '../../../services/house'
import { PASSWORD, signInWorld } from '../account/for-tests'
import type { AuthError } from '../session-types'

const begin = signInWorld()

/**
 * What a Wi-Fi with a login page sends in place of the service's reply: HTML, which the table
 * below serves with status 200.
 */
const PAGE = { headers: { 'content-type': 'text/html' }, json: '<h1>Welcome to our Wi-Fi</h1>' }

test('a two-factor code is asked for, sent once a minute, and lets its reader in', async () => {
  const world = await begin()
  const db = await world.openDatabase()
  const app = await world.start()
  await app.signIn()
  // Turned on after a first sign-in, so the same user and password now lead to "requires_2fa"
  // instead of a finished sign-in.
  await db.updateTable('users').set({ two_factor: 1 }).execute()
  const due = { status: 'requires_2fa', user: { email: 'ines@example.com' } }
  expect(await app.signIn()).toMatchObject({ ok: true, state: due })

  const sent = { ok: true, message: 'We sent a 6-digit code to your email.' }
  expect(await app.shell.ask('auth:2fa-challenge')).toEqual(sent)
  // The resend comes right after the first code, within the minute, so it is refused with the time
  // left to wait.
  const again = { code: 'cooldown', retryAfterMs: expect.any(Number) }
  expect(await app.shell.ask('auth:2fa-resend')).toMatchObject({ ok: false, error: again })

  expect(await app.shell.ask('auth:2fa-verify', '000000')).toMatchObject({ error: { code: 'invalid_code' } })
  // A wrong code doesn't end the session: it is still waiting for the right one, which the same
  // session then takes.
  expect(await app.bootstrap()).toMatchObject(due)
  // The newest session is the one from the second sign-in, which waits for its code.
  const { id } = await db
    .selectFrom('sessions')
    .select('id')
    .orderBy('created_at', 'desc')
    .executeTakeFirstOrThrow()
  // The code that was sent can't be read back, as only a hash is stored. The test therefore puts
  // in the hash of a code it knows, made from the session's id, a space and "123456"; without the
  // right id the code wouldn't match.
  await db
    .updateTable('sessions')
    .set({ code_hash: hashOf(`${id} 123456`) })
    .where('id', '=', id)
    .execute()
  const signedIn = { status: 'authenticated' }
  expect(await app.shell.ask('auth:2fa-verify', '123456')).toMatchObject({ ok: true, state: signedIn })
  expect(await app.bootstrap()).toMatchObject(signedIn)
  // Turned off again, so that a later sign-in against this database isn't asked for a code.
  await db.updateTable('users').set({ two_factor: 0 }).execute()
  await db.destroy()
})

test('no password and no token reaches the log, not even with an error', async () => {
  const world = await begin()
  const app = await world.start()
  const { diagnosticsFile, initDiagnostics, stopDiagnostics } = await import('../../core/diagnostics/active')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  initDiagnostics(join(world.userData, 'logs'))
  const file = diagnosticsFile()!
  // The wrong password contains the right one, so the search for PASSWORD in the log covers both
  // the refused and the accepted sign-in.
  await app.signIn(true, `not ${PASSWORD}`)
  await app.signIn()
  const idToken = await app.getIdToken()
  const { refreshToken } = await app.storedSession()
  // Puts the tokens into a warning on purpose, one inside a nested header and one as a bare
  // argument.
  console.warn('Refused:', { headers: { authorization: `Bearer ${idToken}` } }, refreshToken)
  stopDiagnostics()
  const log = readFileSync(file, 'utf8')
  // Shows that the sign-in was logged at all. On an empty log, the checks for secrets would pass
  // without proving anything.
  expect(log).toContain('accounts:signInWithPassword')
  for (const secret of [PASSWORD, idToken, refreshToken]) expect(log).not.toContain(secret)
})

test('no error recommends a way to sign in that the server doesn’t have', async () => {
  const world = await begin()
  const app = await world.start()
  // Picks the ways out of the error's sentence, between "Sign in with " and ", or contact". If the
  // wording changes, this gives undefined and the comparisons fail.
  const recommended = async () => {
    const { error } = (await app.shell.ask('auth:sso-discover', 'ines@example.com')) as { error: AuthError }
    expect(error.code).toBe('sso_not_configured')
    return /Sign in with (.*), or contact/.exec(error.message)?.[1]
  }
  // The passkey is offered as a way to sign in, but the sentence doesn't recommend it: it names
  // email and password alone.
  expect(await app.shell.ask('auth:installation')).toMatchObject({ signInWays: ['passkey'] })
  expect(await recommended()).toBe('email and password')
  // "telepathy" stands for a way that this application doesn't know. It is dropped from the list,
  // while "google" stays and joins the recommendation.
  world.answer('config/installation', {
    status: 200,
    json: { data: { signInWays: ['telepathy', 'google'] } },
  })
  expect(await app.shell.ask('auth:installation')).toEqual({ isNew: false, signInWays: ['google'] })
  expect(await recommended()).toBe('email and password or Google')
  // An older server doesn't say which it has.
  for (const older of [{ status: 404 }, { status: 200, json: { data: { isNew: false } } }]) {
    // A 404 and a reply without `signInWays` count the same: all four ways are offered. The
    // sentence still leaves out passkey and SSO.
    world.answer('config/installation', older)
    const all = ['passkey', 'google', 'microsoft', 'sso']
    expect(await app.shell.ask('auth:installation')).toEqual({ isNew: false, signInWays: all })
    expect(await recommended()).toBe('email and password, Google or Microsoft')
  }
})

test('a company login is looked for, and a forgotten password gets one mail a minute', async () => {
  const app = await (await begin()).start()
  const discover = (email: unknown) => app.shell.ask('auth:sso-discover', email)
  // The domain has no ending, which is enough for a refusal as "invalid_email".
  expect(await discover('ines@example')).toMatchObject({ error: { code: 'invalid_email' } })
  // The spaces are there to be trimmed: the message checked below has the address without them.
  const reset = () => app.shell.ask('auth:password-reset', ' nobody@example.com ')
  // Nobody writes to them: these are the services on one's own computer.
  expect(await reset()).toMatchObject({
    error: { message: expect.stringContaining('as nobody@example.com on') },
  })
  // The first request counts towards the limit although it found nobody.
  expect(await reset()).toMatchObject({ error: { code: 'too_many_attempts' } })
})

describe('the user is told what an answer means', () => {
  // Made once for all the rows below, since each needs nothing but a signed-in app. What one row
  // sets as an answer mustn't reach the next, hence the reset before each.
  let world: Awaited<ReturnType<typeof begin>>
  let app: Awaited<ReturnType<typeof world.start>>
  beforeAll(async () => {
    world = await begin({ signedIn: true })
    app = await world.start()
    await app.bootstrap()
  })
  beforeEach(() => world.answerAgain())

  // Each row has a channel, the service's answer and the part of the reply that matters. The
  // waiting time is read from the message: "Wait 12s." gives 12,000 ms, while "In 2 seconds."
  // isn't understood and gives a full minute.
  test.each([
    [
      'auth:sso-discover',
      { json: { data: { providerId: 'saml.acme' } } },
      { ok: true, providerId: 'saml.acme' },
    ],
    ['auth:sso-discover', { status: 503 }, { error: { code: 'sso_unavailable' } }],
    ['auth:sso-discover', 'silence', { error: { code: 'network_error' } }],
    ['auth:password-reset', { status: 422 }, { error: { code: 'invalid_input' } }],
    [
      'auth:password-reset',
      { json: { data: {} } },
      { ok: true, message: expect.stringContaining('the instructions are on their way') },
    ],
    [
      'auth:password-reset',
      { json: { data: { byMail: false } } },
      { ok: true, message: expect.stringContaining('it sends no e-mail, so ask them') },
    ],
    // The sign-in of a Wi-Fi: nothing has been sent to anybody.
    ['auth:password-reset', PAGE, { error: { code: 'reset_failed' } }],
    ['auth:2fa-challenge', PAGE, { error: { code: 'challenge_failed' } }],
    ['auth:2fa-resend', { status: 429, json: { message: 'Wait 12s.' } }, { error: { retryAfterMs: 12_000 } }],
    [
      'auth:2fa-resend',
      { status: 429, json: { message: 'In 2 seconds.' } },
      { error: { retryAfterMs: 60_000 } },
    ],
    ['auth:2fa-verify', 'silence', { error: { code: 'verify_failed' } }],
  ] as const)('%s explains the answer %j', async (channel, answer, expected) => {
    // The row's own status comes last and wins: 503 stays 503, while PAGE, which has none, gets
    // 200. "silence" is passed on as it is, for a service that doesn't reply.
    world.answer('', answer === 'silence' ? answer : { status: 200, ...answer })
    expect(await app.shell.ask(channel, 'ines@example.com')).toMatchObject(expected)
  })

  // The second row is in lower case with a reason after the colon, to show that only the code
  // counts, in either case. The last is a code that nobody knows, which falls back to the general
  // failure.
  test.each([
    ['INVALID_LOGIN_CREDENTIALS', 'invalid_credentials'],
    ['too_many_attempts_try_later : Wait.', 'too_many_attempts'],
    ['USER_DISABLED', 'user_disabled'],
    ['MISSING_PASSWORD', 'invalid_input'],
    ['SOMETHING_NEW', 'signin_failed'],
  ])('the refusal of a password, %s, is explained', async (message, code) => {
    world.answer('accounts:signInWithPassword', { status: 400, json: { error: { message } } })
    // Compared as a whole, so nothing of the service's own answer may come along. The message only
    // has to end with a full stop, which leaves its wording free to change.
    expect(await app.signIn()).toEqual({ ok: false, error: { code, message: expect.stringMatching(/\.$/) } })
  })
})
