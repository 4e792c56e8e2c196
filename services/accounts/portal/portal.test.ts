import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from '../../../scripts/browser.mjs'
import { addPasskeyDevice } from '../../../test/doubles/passkeys'
import { bearer, PASSWORD, send, testServices } from '../../for-tests/server'
import { isCallback } from './portal-app'

test.each([
  ['http://127.0.0.1:4711/done', true],
  ['http://127.0.0.1:65536/done', false],
  ['http://127.0.0.1/done', false],
  ['http://127.0.0.1:4711/done?next=1', false],
  ['http://127.0.0.1:4711/done#x', false],
  ['http://127.0.0.1:4711/done/', false],
  ['http://user@127.0.0.1:4711/done', false],
  ['http://127.0.0.1:4711@thief.example/done', false],
  ['http://localhost:4711/done', false],
  ['https://127.0.0.1:4711/done', false],
  ['http://thief.example/done', false],
  ['javascript:alert(1)//http://127.0.0.1:4711/done', false],
  ['http://127.0.0.1:4711/done\n', false],
])('the tokens of a sign-in go to %j: %s', (address, allowed) => expect(isCallback(address)).toBe(allowed))

test('on a team’s server every account begins with a link that works once', async () => {
  const server = await testServices({ team: { host: '127.0.0.1', port: 0 } })
  const { services, at } = server
  const choose = (link: string | null | undefined, password: string, email?: string, origin = at.portal) =>
    send(
      'POST',
      `${at.portal}/account/api/password`,
      { link: link?.split('/').pop(), email, password },
      { origin },
    )

  expect((await server.signIn('ines@example.com')).error?.message).toBe('INVALID_LOGIN_CREDENTIALS')
  expect((await choose(services.firstLink, 'short', 'ines@example.com')).status).toBe(400)
  expect((await choose(services.firstLink, PASSWORD, 'i@example.com', 'http://thief.example')).status).toBe(
    403,
  )
  const first = await Promise.all(
    ['ines@example.com', 'otto@example.com'].map(email => choose(services.firstLink, PASSWORD, email)),
  )
  expect(first.map(answer => answer.status).sort()).toEqual([200, 409])
  const owner = first[0]?.status === 200 ? 'ines@example.com' : 'otto@example.com'
  const { idToken } = await server.signIn(owner)
  const auth = bearer(idToken)
  await send('POST', `${at.pipeline}/workspace`, { name: 'Halden' }, auth)

  // Without a mail program the letter waits for the operator, readable by nobody else.
  const invited = await send(
    'POST',
    `${at.pipeline}/workspace/members`,
    { email: 'Mia@Example.com', role: 'reviewer' },
    auth,
  )
  expect(invited.data.inviteEmailedAt).toBeNull()
  const folder = join(server.folder, 'letters')
  const letter = join(folder, readdirSync(folder)[0] ?? '')
  expect(statSync(letter).mode & 0o777).toBe(0o600)
  const link = /http\S+\/account\/password\/\S+/.exec(readFileSync(letter, 'utf8'))?.[0]

  // Knowing the invited address is not enough.
  expect((await server.signIn('mia@example.com')).error?.message).toBe('INVALID_LOGIN_CREDENTIALS')
  const chosen = await fetch(link ?? '')
  expect([chosen.status, await chosen.text()]).toEqual([200, expect.stringContaining('/docs/#connect')])
  expect((await choose(link, PASSWORD)).status).toBe(200)
  expect((await choose(link, 'a later password')).error?.code).toBe('link_used')
  expect((await fetch(link ?? '')).status).toBe(410)
  const mia = await server.signIn('mia@example.com')
  expect((await send('GET', `${at.pipeline}/me`, undefined, bearer(mia.idToken))).data.membership.role).toBe(
    'reviewer',
  )

  // A link that has lain too long.
  expect(await server.forgot('mia@example.com')).toMatchObject({ data: { byMail: false } })
  const letters = () => readdirSync(folder).map(file => readFileSync(join(folder, file), 'utf8'))
  // The file is there a moment before what it holds.
  await vi.waitFor(() => expect(letters().join()).toContain('new password'))
  const reset = letters().find(text => text.includes('new password'))
  server.clock.now = new Date(server.clock.now.getTime() + 30 * 60_000)
  expect((await choose(/http\S+/.exec(reset ?? '')?.[0], PASSWORD)).error?.code).toBe('link_used')
})

test('repeated misses slow a sign-in down, for that address only, and strangers’ misses not that of the application', async () => {
  const server = await testServices()
  const { idToken } = await server.signIn('ines@example.com')
  await send('POST', `${server.at.pipeline}/workspace`, { name: 'Halden' }, bearer(idToken))
  const guess = { email: 'ines@example.com', password: 'a guess' }
  const stranger = () =>
    send('POST', `${server.at.portal}/account/api/sign-in`, guess, { origin: server.at.portal })
  for (let tries = 0; tries < 5; tries++) await stranger()
  expect((await stranger()).error?.message).toMatch(/^Too many attempts/)
  expect((await server.signIn('ines@example.com')).status).toBe(200)

  const misses = await Promise.all([1, 2, 3, 4, 5, 6].map(() => server.signIn('ines@example.com', 'a guess')))
  expect(misses.map(answer => answer.error?.message).sort()).toEqual([
    ...Array(5).fill('INVALID_LOGIN_CREDENTIALS'),
    'TOO_MANY_ATTEMPTS_TRY_LATER',
  ])
  expect((await server.signIn('ines@example.com')).error?.message).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect((await server.signIn('otto@example.com')).error?.message).toBe('INVALID_LOGIN_CREDENTIALS')
  server.clock.now = new Date(server.clock.now.getTime() + 15_000)
  expect((await server.signIn('ines@example.com')).status).toBe(200)
  expect((await server.signIn('ines@example.com', 'a guess')).error?.message).toBe(
    'INVALID_LOGIN_CREDENTIALS',
  )
})

test('who guesses on a team’s server is stopped where they are, and its log tells', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const server = await testServices({ team: { host: '127.0.0.1', port: 0 } })
  const email = 'ines@example.com'
  const link = server.services.firstLink?.split('/').pop()
  const page = { origin: server.at.portal }
  await send('POST', `${server.at.portal}/account/api/password`, { link, email, password: PASSWORD }, page)

  const identity = server.services.addresses.PLOVIN_FIREBASE_IDENTITY_URL
  /** A proxy adds the last address itself. */
  const signIn = async (source: string, password: string) => {
    const from = { 'x-forwarded-for': `198.51.100.${Math.floor(Math.random() * 250)}, ${source}` }
    const path = '/accounts:signInWithPassword?key=k'
    return (await send('POST', identity + path, { email, password }, from)).error?.message ?? 'in'
  }
  for (let tries = 0; tries < 5; tries++) await signIn('2001:db8::1', 'a guess')
  expect(await signIn('2001:db8:0:0:9::2', PASSWORD)).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect(await signIn('203.0.113.7', PASSWORD)).toBe('in')

  // The other server of the run has a log of its own.
  if (inject('postgres')) return
  const lines = logged.mock.calls.map(([line]) => String(line).replace(/^\S+Z /, ''))
  expect(lines).toEqual([
    `New password: ${email}, from 127.0.0.1`,
    ...Array(5).fill(`Sign-in refused (INVALID_LOGIN_CREDENTIALS): ${email}, from 2001:db8::1`),
    `Sign-in refused (TOO_MANY_ATTEMPTS_TRY_LATER): ${email}, from 2001:db8:0:0:9::2`,
    `Signed in with a password: ${email}, from 203.0.113.7`,
  ])
})

test('guesses from everywhere keep nobody out of where they have signed in before', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  // Two proxies, one after the other.
  const proxies = ['127.0.0.1', '198.51.100.0/24']
  const server = await testServices({ team: { host: '127.0.0.1', port: 0, proxies } })
  const email = 'ines@example.com'
  const link = server.services.firstLink?.split('/').pop()
  const page = { origin: server.at.portal }
  await send('POST', `${server.at.portal}/account/api/password`, { link, email, password: PASSWORD }, page)
  const path = `${server.services.addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword?key=k`
  const signIn = async (source: string, password = PASSWORD) => {
    const from = { 'x-forwarded-for': `192.0.2.1, ${source}, 198.51.100.7` }
    return (await send('POST', path, { email, password }, from)).error?.message ?? 'in'
  }
  expect(await signIn('203.0.113.7')).toBe('in')
  for (let network = 0; network < 20; network++) {
    for (let tries = 0; tries < 5; tries++) await signIn(`2001:db8:0:${network}::1`, 'a guess')
  }
  expect(await signIn('203.0.113.8')).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect(await signIn('203.0.113.7')).toBe('in')
})

test('nobody is stopped for what others have guessed, where a proxy doesn’t say for whom it asks', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const server = await testServices({ team: { host: '127.0.0.1', port: 0 } })
  const email = 'ines@example.com'
  const link = server.services.firstLink?.split('/').pop()
  const page = { origin: server.at.portal }
  await send('POST', `${server.at.portal}/account/api/password`, { link, email, password: PASSWORD }, page)
  for (let tries = 0; tries < 50; tries++) await server.signIn(`nobody${tries}@example.com`, 'a guess')
  expect((await server.signIn(email)).status).toBe(200)
})

test('a forgotten password leads to a new one, a passkey, and back into the application', async () => {
  const server = await testServices()
  const { at } = server
  const old = await server.signIn('ines@example.com')
  await send('POST', `${at.pipeline}/workspace`, { name: 'Halden' }, bearer(old.idToken))

  // What the application's own page does with the address that it is sent to.
  const back = createServer((_, response) => response.end('<title>Back</title>')).listen(0, '127.0.0.1')
  onTestFinished(() => void back.close())
  await once(back, 'listening')
  const callback = `http://127.0.0.1:${(back.address() as AddressInfo).port}/done`
  const passkeyPage = `${at.portal}/desktop-passkey?callback=${encodeURIComponent(callback)}`
  const none = await fetch(passkeyPage, { redirect: 'manual' })
  expect(decodeURIComponent(none.headers.get('location') ?? '')).toContain('No+passkey+is+set+up')

  for (const email of ['nobody@example.com', 'ines@example.com']) {
    // Another user of this computer finds the port, and gets no link made.
    expect((await send('POST', `${at.accounts}/auth/forgot-password`, { email })).status).toBe(401)
    expect(await server.forgot(email)).toMatchObject({ status: 200, data: {} })
    expect((await server.forgot(email)).status).toBe(429)
    server.clock.now = new Date(server.clock.now.getTime() + 60_000)
  }
  const { now } = server.clock
  server.clock.now = new Date(now.getTime() - 60 * 60_000)
  expect((await server.forgot('nobody@example.com')).status).toBe(200)
  server.clock.now = now
  expect(server.opened).toHaveLength(1)

  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await addPasskeyDevice(page)

  await page.goto(server.opened[0] ?? '')
  await page.getByLabel('New password').fill('a new password')
  await page.getByRole('button', { name: 'Save password' }).click()
  await page.getByRole('link', { name: 'add a passkey' }).click()
  expect((await server.renew(old.refreshToken)).status).toBe(400)

  await page.getByLabel('Email').fill('ines@example.com')
  await page.getByLabel('Password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByText('Invalid email or password.').waitFor()
  await page.getByLabel('Password').fill('a new password')
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('button', { name: 'Add a passkey' }).click()
  await page.getByText('Added Jan 7, 2030').waitFor()

  await page.goto(passkeyPage)
  await page.getByRole('button', { name: 'Use a passkey' }).click()
  await page.waitForURL(`${callback}#*`)
  const outcome = new URLSearchParams(new URL(page.url()).hash.slice(1))
  const user = JSON.parse(outcome.get('firebaseUser') ?? '')
  expect((await server.renew(user.stsTokenManager.refreshToken)).status).toBe(200)
  const me = await send('GET', `${at.pipeline}/me`, undefined, bearer(outcome.get('firebaseIdToken') ?? ''))
  expect(me.data.user.email).toBe('ines@example.com')

  await page.goto(passkeyPage)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.waitForURL(`${callback}#error=cancelled`)
})
