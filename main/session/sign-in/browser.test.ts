/*
 * Plays sign-ins through from the application to a real browser and back. `startWith` sends the
 * address that the application opens to a tab, the test clicks there as the user would, and the
 * pending answer of the application tells how it ended. All tests share one browser and its
 * profile folder, and the last test closes that browser, so a test that needs a tab has to stand
 * before it. The time limit and the rule for portal addresses are tested without any tab.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { isAllowedAccountOrigin } from '../../../common/account-portal'
import { findBrowser } from '../../../scripts/browser.mjs'
import { addPasskeyDevice } from '../../../test/doubles/passkeys'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { EMAIL, PASSWORD, signInWorld } from '../account/for-tests'
import { askBrowser } from './loopback'

// A browser takes its time on a busy machine.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 })

const begin = signInWorld()
type World = Awaited<ReturnType<typeof begin>>

/**
 * The profile lies on disk because the last test reads the browser's history from it.
 */
const profile = mkdtempSync(join(tmpdir(), 'browser-'))
let browser: BrowserContext
beforeAll(async () => {
  browser = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  })
})
// Closing comes first, since a running browser still writes to its profile. After the last test it
// is closed already, and closing it again does nothing.
afterAll(async () => {
  await browser.close()
  rmSync(profile, { recursive: true, force: true })
})

/** The application, started with the address of a web page that plays its part outside, and a tab of the user. */
async function startWith(settings: Record<string, string>, world: World) {
  const app = await world.start(settings)
  const page = await browser.newPage()
  const opened: string[] = []
  // Takes the place of opening the user's own browser. The addresses are kept, so that tests can
  // ask the application's local server directly.
  app.shell.system.openAddress = async address => {
    opened.push(address)
    await page.goto(address)
  }
  // The promise stays open until the sign-in has ended in the tab. Awaiting it before the clicks
  // would block the test for good.
  const signIn = (way: string, input = {}) =>
    app.shell.ask(`auth:sign-in-${way}`, { remember: true, ...input })
  return { app, page, opened, signIn }
}

async function serve(answer: RequestListener, host = '127.0.0.1'): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  return `http://${host}:${(server.address() as AddressInfo).port}`
}

/** A web sign-in library whose first window is closed by the user, and whose second signs in. */
const librarySource = (tokens: unknown) => `
  let windows = 0
  const tokens = ${JSON.stringify(tokens)}
  export const initializeApp = settings => settings, getAuth = app => app
  export const browserSessionPersistence = {}, setPersistence = async () => { throw new Error('No.') }
  export class GoogleAuthProvider { scopes = []; addScope(scope) { this.scopes.push(scope) } }
  export async function signInWithPopup({ apiKey }, { scopes }) {
    if (!apiKey || scopes.join() !== 'email,profile') throw new Error('Not as it should be.')
    if (!windows++) throw Object.assign(new Error(), { code: 'auth/popup-closed-by-user' })
    return { user: { getIdToken: async () => tokens.idToken, refreshToken: tokens.refreshToken } }
  }`

test('a sign-in with Google may need a second try, and ends with its tokens in the application alone', async () => {
  const world = await begin()
  const tokens = await tokensOfInes(world)
  const { app, page, opened, signIn } = await startWith(await libraryFor(tokens), world)
  const result = signIn('google')
  const button = page.getByRole('button')
  await button.filter({ hasText: 'Continue with Google' }).click()
  await page.getByText('Sign-in was cancelled.').waitFor()
  await button.filter({ hasText: 'Try again' }).click()
  await page.getByText('All set').waitFor()
  expect(await result).toMatchObject({ ok: true, state: { status: 'authenticated', user: { email: EMAIL } } })
  expect(await app.storedSession()).toEqual({ refreshToken: tokens.refreshToken })
  // `fetch` rejects only when it gets no answer at all. A 404 would resolve, so this proves that
  // the local server is gone.
  await expect(fetch(opened[0]!)).rejects.toThrow()
})

test('a sign-in that was left open in the browser takes no later one over when it is finished', async () => {
  const world = await begin()
  const { app, page, signIn } = await startWith(await libraryFor(await tokensOfInes(world)), world)
  const left = signIn('google')
  const button = page.getByRole('button')
  await button.filter({ hasText: 'Continue with Google' }).click()
  await button.filter({ hasText: 'Try again' }).waitFor()

  await app.signIn()
  const session = await app.storedSession()
  // The locator is looked up again at each use, so this is the "Try again" button. The library's
  // second window delivers valid tokens, and still the attempt must fail, because `app.signIn()`
  // has finished since it began.
  await button.click()
  await page.getByText('Could not sign in. Please try again.').waitFor()
  expect(await left).toMatchObject({ ok: false, error: { code: 'overtaken' } })
  expect(await app.storedSession()).toEqual(session)
})

/**
 * The page loads the library from another origin as a module, which browsers allow only with the
 * CORS header and a JavaScript content type. Its count of windows starts at 0 whenever a page
 * loads it.
 */
async function libraryFor(tokens: unknown) {
  const library = await serve((_, response) => {
    response.writeHead(200, { 'content-type': 'text/javascript', 'access-control-allow-origin': '*' })
    response.end(librarySource(tokens))
  })
  return { PLOVIN_FIREBASE_SDK_URL: library }
}

async function tokensOfInes(world: World) {
  const app = await world.start()
  await app.signIn()
  return { idToken: await app.getIdToken(), ...(await app.storedSession()) } as Record<string, string>
}

test('the embedded services say that they know no outside accounts', async () => {
  const { page, signIn } = await startWith({}, await begin())
  void signIn('sso', { providerId: 'oidc.acme' })
  await page.getByRole('button', { name: 'Continue with SSO' }).click()
  await page.getByText('This sign-in method isn’t available right now.').waitFor()
  // The space makes this provider id unacceptable: the attempt fails without a click in any tab.
  expect(await signIn('sso', { providerId: 'oidc. acme' })).toMatchObject({ error: { code: 'sso_failed' } })
})

test('only the tab in which a sign-in was begun can end it', async () => {
  const world = await begin()
  const { idToken, refreshToken } = await tokensOfInes(world)
  const outcome = (token?: string) =>
    new URLSearchParams({
      ...(token && { firebaseIdToken: token }),
      firebaseUser: JSON.stringify({ stsTokenManager: { refreshToken } }),
    })
  // A portal that gives its answer in the address.
  const portal = await serve((request, response) => {
    // The tokens follow a `#`, and browsers don't send that part of an address to a server. The
    // page at the callback address has to read them itself.
    const callback = new URL(request.url!, 'http://x').searchParams.get('callback')
    response.setHeader('content-type', 'text/html')
    response.end(`<button onclick="location.replace('${callback}#${outcome(idToken)}')">Confirm</button>`)
  }, 'localhost')
  const { page, opened, signIn } = await startWith({ PLOVIN_ACCOUNT_URL: portal }, world)
  const result = signIn('passkey')
  await page.getByRole('button', { name: 'Confirm' }).waitFor()

  const { origin } = new URL(opened[0]!)
  // Another user of this computer finds the port, but not the page that tells how to answer.
  expect((await fetch(origin)).status).toBe(404)
  // A second tab of the same profile shares cookies and local storage with the first. Only
  // something that belongs to a single tab can tell the two apart.
  const foreign = await browser.newPage()
  await foreign.goto(`${origin}/done#${outcome('of a thief')}`)
  await foreign.getByText('Could not return to the app.').waitFor()
  // Even the right tokens are refused when they don't come from the page of this sign-in.
  const post = await fetch(`${origin}/callback`, {
    method: 'POST',
    body: JSON.stringify({ idToken, refreshToken }),
  })
  expect(post.status).toBe(403)
  // One byte more than a million. The connection is cut instead of answered, so `fetch` rejects.
  const tooLong = { method: 'POST', body: 'x'.repeat(1_000_001) }
  await expect(fetch(`${origin}/callback`, tooLong)).rejects.toThrow()
  // Same port and path, but another host name: the address has to match in that too.
  expect((await fetch(opened[0]!.replace('127.0.0.1', 'localhost'))).status).toBe(404)

  // None of the refused tries above has used up or ended the sign-in.
  await page.getByRole('button', { name: 'Confirm' }).click()
  await page.getByText('Signed in. You can close this tab.').waitFor()
  expect(new URL(page.url()).hash).toBe('')
  expect(await result).toMatchObject({ ok: true, state: { user: { email: EMAIL } } })
})

test('an attempt that nobody ends runs out, and leaves no server behind', async () => {
  setShell(fakeShell('/nowhere'))
  const served: string[] = []
  const start = (address: string) => {
    served.push(address)
    return 'A page'
  }
  // Nobody answers within the 20 milliseconds, so `read` has nothing to read and its result
  // doesn't matter.
  const flow = { name: 'sign-in', start, read: () => ({}) as never }
  const attempt = askBrowser(flow, new AbortController().signal, 20)
  await expect(attempt).rejects.toThrow('Timed out waiting for the sign-in in the browser.')
  await expect(fetch(served[0]!)).rejects.toThrow()
})

// Plain http is accepted for this computer only, and https only for the known host, not for
// `localhost`. A closing slash is fine, but a path, a query or a user name makes the address more
// than an origin.
test.each([
  ['http://localhost:8790', true],
  ['http://127.0.0.1:8790/', true],
  ['https://account.plovin.invalid', true],
  ['https://localhost:8790', false],
  ['http://account.plovin.invalid', false],
  ['https://thief.example', false],
  ['http://localhost:8790/account', false],
  ['http://localhost:8790/?x', false],
  ['http://ines@localhost:8790', false],
])('the account portal may be at %s: %s', (address, allowed) =>
  expect(isAllowedAccountOrigin(address)).toBe(allowed),
)

// The last one: a browser writes its history when it is closed.
test('a passkey signs in through the account portal, and no address in the browser’s history tells a token', async () => {
  const world = await begin()
  await tokensOfInes(world)
  const { app, page, signIn } = await startWith({ PLOVIN_ACCOUNT_URL: world.portal }, world)
  await addPasskeyDevice(page)
  await page.goto(`${world.portal}/account`)
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('button', { name: 'Add a passkey' }).click()
  await page.getByText('Added').waitFor()

  const cancelled = signIn('passkey')
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await cancelled).toMatchObject({ ok: false, error: { code: 'passkey_cancelled' } })

  const result = signIn('passkey')
  await page.getByRole('button', { name: 'Use a passkey' }).click()
  await page.getByText('Signed in. You can close this tab.').waitFor()
  expect(await result).toMatchObject({ ok: true, state: { status: 'authenticated', user: { email: EMAIL } } })
  const { refreshToken } = await app.storedSession()
  await browser.close()
  // The history is a binary database. Read as latin1, each byte becomes one character, so that
  // addresses in it can be found as plain text.
  const history = readFileSync(join(profile, 'Default', 'History'), 'latin1')
  // Shows that the visits were really written. Without it, an empty history would pass the next
  // check as well.
  expect(history).toContain('/desktop-passkey')
  expect(history).not.toContain(refreshToken)
})
