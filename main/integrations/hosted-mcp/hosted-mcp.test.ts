/*
 * Takes hosted MCP servers through authorizing, testing, rotating and forgetting, mostly against a
 * local double of a vendor's server and once against the project's own test services. `vendor`
 * starts the double, points the configuration at it and returns a connector with an `authorize`
 * helper that plays the user's browser: it takes the page address that the fake shell recorded,
 * visits it and waits for the outcome. The double writes its calls to a log, from which tests
 * count requests. Shell, configuration and signed-in user are set from outside the connector, so a
 * test has to set them before it uses the connector.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PASSWORD, send, testServices } from '../../../services/for-tests/server'
import { startHostedMcp, type Tools } from '../../../test/doubles/hosted-mcp'
import { readCalls } from '../../../test/doubles/log'
import { loadConfig, setConfig } from '../../core/config'
import { type FakeShell, fakeShell } from '../../core/for-tests/fake-shell'
import { redact } from '../../core/process'
import { setShell } from '../../core/shell'
import { getIdToken, setIdTokenSource } from '../../session/id-token'
import { withSession } from './access'
import { hostedConnector } from './connector'
import { readGrant } from './grants'
import { type HostedServerId, hostedServer, isTrustedPage } from './servers'

function testShell() {
  const folder = mkdtempSync(join(tmpdir(), 'hosted-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const shell = fakeShell(folder)
  setShell(shell)
  return { folder, shell }
}

/** The page that the application has opened in the browser. */
async function openedPage(shell: FakeShell): Promise<string> {
  // The connector opens the page some time after `authorize` was called, so this polls until the
  // shell has recorded something.
  await expect.poll(() => shell.done.length).toBeGreaterThan(0)
  // Taking the entry out leaves the list empty for the next authorization in the same test, which
  // would otherwise visit the old page again.
  return shell.done.shift()!.replace('openAddress ', '')
}

/** Linear's server, or another one, with a user who can let the application in. */
async function vendor({
  toolId = 'linear',
  ...options
}: {
  toolId?: HostedServerId
  tools?: Tools
  pageSize?: number
} = {}) {
  const { folder, shell } = testShell()
  const log = join(folder, 'calls.jsonl')
  const double = await startHostedMcp({ log, ...options })
  onTestFinished(() => double.close())
  // Both addresses lead to the same double, so `toolId` alone decides which scope and which needed
  // tools apply.
  setConfig(loadConfig({ PLOVIN_LINEAR_MCP_URL: double.url, PLOVIN_VERCEL_MCP_URL: double.url }))
  const server = hostedServer(toolId)
  const connector = hostedConnector(server)
  const authorize = async (
    visit: (page: string) => Promise<unknown> = fetch,
    stop = new AbortController(),
  ) => {
    // Not awaited yet: it settles only after the browser has come back, and the visit below needs
    // the page that it opens meanwhile.
    const authorizing = connector.authorize!(stop.signal, () => {})
    const answer = await visit(await openedPage(shell))
    // Nobody comes back from a page that refuses.
    if (answer instanceof Response && !answer.ok) stop.abort()
    // Joins the connector's outcome with what the visit returned, so that a test can check what
    // the application and the browser each got.
    return { ...(await authorizing), answer }
  }
  const calls = (call: string) => readCalls(log).filter(each => each.call === call).length
  return { ...double, server, connector, authorize, calls, shell }
}

test('the services’ own server lets the application in, renews its access and takes it back', async () => {
  const { shell } = testShell()
  const services = await testServices()
  const email = 'ines@example.com'
  await services.signIn(email)
  const { addresses } = services.services
  setConfig(loadConfig(addresses))
  const connector = hostedConnector(hostedServer('plovin_platform'))
  expect(await connector.test()).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^Plovin isn’t authorized for your Plovin account on .* yet\.$/),
  })

  const authorizing = connector.authorize!(new AbortController().signal, () => {})
  // The query of the opened page holds the authorization request. Posted to `/allow` with the
  // token from `/sign-in`, it yields the address that leads the browser back to the loopback
  // listener.
  const wish = Object.fromEntries(new URL(await openedPage(shell)).searchParams)
  const portal = addresses.PLOVIN_ACCOUNT_URL
  const ask = async (path: string, body: unknown, token = '') => {
    const headers = { origin: portal, authorization: `Bearer ${token}` }
    return (await send('POST', `${portal}/account/api${path}`, body, headers)).data
  }
  const { token } = await ask('/sign-in', { email, password: PASSWORD })
  const { address } = await ask('/allow', wish, token)
  const page = await fetch(address)
  expect(await page.text()).toContain('Authorization received')
  expect(await authorizing).toEqual({ ok: true, message: 'Authorized.' })

  const passed = await connector.test()
  expect(passed).toMatchObject({ ok: true, message: 'Plovin Platform 1.0.0 · 0 tools' })
  // 86,400,000 ms are one day. The 30 is `refreshTokenDays` of this server, and a precision of 1
  // tolerates less than 0.05 days, which is 72 minutes.
  const days = (Date.parse(passed.tokenExpiry!) - Date.now()) / 86_400_000
  expect(days).toBeCloseTo(30, 1)
  // Only the services' clock moves two hours ahead. The next test of the connection must pass
  // without the user being asked again.
  services.clock.now = new Date(services.clock.now.getTime() + 2 * 3600_000)
  expect(await connector.test()).toMatchObject({ ok: true })
  expect(await connector.rotate!()).toEqual({ ok: true, message: 'Token rotated.' })

  await connector.forget!()
  expect(await connector.status()).toMatchObject({ authorized: false, error: null })
})

test('a server that insists on the address it knows lets the application in again', async () => {
  const { authorize } = await vendor()
  // The loopback listener asks for port 0, so the system picks the port and the second round can
  // have another redirect address than the one registered in the first.
  for (let times = 0; times < 2; times++) expect(await authorize()).toMatchObject({ ok: true })
})

test('everybody who finds the access run out shares one renewal', async () => {
  const { server, authorize, expireTokens, calls } = await vendor({ tools: { add: ({ a, b }) => [a, b] } })
  expect(await authorize()).toMatchObject({ ok: true })
  const { tokens } = await readGrant('linear')
  // Stored tokens must be hidden by `redact`. The template itself adds only a space, so it can't
  // be the source of an underscore.
  expect(redact(`${tokens?.access_token} ${tokens?.refresh_token}`)).not.toContain('_')

  expireTokens()
  const add = () => withSession(server, client => client.callTool({ name: 'add', arguments: { a: 1, b: 2 } }))
  // All three calls start before any of them can have renewed the expired token.
  const answers = await Promise.all([add(), add(), add()])
  expect(answers).toEqual(Array(3).fill({ content: [{ type: 'text', text: '[1,2]' }] }))
  // One request exchanged the code in `authorize` and one renewed the access. Had each call
  // renewed for itself, there would be four.
  expect(calls('POST /token')).toBe(2)
})

test('access that nobody has revoked isn’t called revoked', async () => {
  const { connector, authorize, plan } = await vendor()
  await authorize()
  expect(await connector.forget!()).toBeNull()
  await authorize()
  // `revokeGrant` counts only a 2xx answer as confirmed. After a 503 the user is told to remove
  // the access at the vendor, yet it is forgotten here all the same.
  plan('POST /revoke', { status: 503 })
  expect(await connector.forget!()).toContain('Remove Plovin Arbenza in the settings of your Linear account.')
  expect(await connector.status()).toMatchObject({ authorized: false })
})

test('renewed access holds although the key store takes nothing', async () => {
  const { connector, authorize, expireTokens, shell } = await vendor()
  await authorize()
  const { seal } = shell.keyStore
  shell.keyStore.seal = () => Promise.reject(new Error('locked'))
  // The second round matters: the server takes a refresh token only once, so it can pass only with
  // the token from the first renewal, which the key store refused.
  for (let renewals = 0; renewals < 2; renewals++) {
    expireTokens()
    expect(await connector.test()).toMatchObject({ ok: true })
  }
  // With the store working again, forgetting must also end the access that was held without it.
  shell.keyStore.seal = seal
  await connector.forget!()
  expect((await connector.status()).authorized).toBe(false)
})

test('a connection that breaks is no reason to ask the user again, a refusal is', async () => {
  const { connector, authorize, expireTokens, revokeTokens, plan } = await vendor({ tools: { one: () => 1 } })
  await authorize()
  expireTokens()
  const blocked = { status: 503, body: '<html>Blocked by the company</html>' }
  // The token has expired, so the status check needs a renewal, and that gets a 503. This says
  // nothing about the grant, which therefore stays authorized.
  plan('POST /token', blocked)
  expect(await connector.status()).toMatchObject({
    authorized: true,
    error: 'Couldn’t reach the MCP server.',
  })
  // Both answers have status 200 but aren't MCP: a network's sign-in page, and an empty body that
  // claims to be JSON.
  for (const [body, type] of [
    ['<html>Sign in to the network</html>', 'text/html'],
    ['', 'application/json'],
  ]) {
    plan('POST /mcp', { status: 200, body, headers: { 'content-type': type! } })
    expect(await connector.status()).toMatchObject({
      error: expect.stringMatching(/^Something else answered in place/),
    })
  }
  plan('POST /mcp', 'break')
  expect(await connector.status()).toMatchObject({
    error: expect.stringMatching(/^Couldn’t reach the MCP server/),
  })
  // The grant has outlived all the failures above and works without a new authorization. The
  // expiry is null because Linear's entry has no `refreshTokenDays`.
  expect(await connector.test()).toMatchObject({
    ok: true,
    message: 'Vendor MCP 2.0.0 · 1 tool',
    tokenExpiry: null,
  })

  // Now the server itself refuses the tokens, and only this makes the status unauthorized.
  revokeTokens()
  expect(await connector.status()).toMatchObject({
    authorized: false,
    error: 'The authorization for your Linear account expired or was revoked. Authorize again.',
  })
  expect((await connector.rotate!()).message).toMatch(
    /^Your Linear account didn’t renew the authorization \(/,
  )
})

test('a server that can’t be deployed through says so at once, and what can be used in its place', async () => {
  // Of the six tools that Vercel's entry needs, the double offers only `list_teams`, so five are
  // missing.
  const { connector, authorize, plan } = await vendor({ toolId: 'vercel', tools: { list_teams: () => [] } })
  const otherwise = expect.stringMatching(/ Deploy with Docker to a server of yours in its place, /)
  plan('POST /register', { status: 403, body: '{"error":"access_denied"}' })
  // Called without the helper, which would wait for a page: a refused registration ends the
  // attempt before one is opened.
  expect(await connector.authorize!(new AbortController().signal, () => {})).toEqual({
    ok: false,
    message: otherwise,
  })
  expect(await authorize()).toMatchObject({ ok: true })
  const tested = await connector.test()
  // Authorization has succeeded, but the connection still fails its test because deploying needs
  // the missing tools.
  expect(tested).toMatchObject({ ok: false, onlyHere: true, message: otherwise })
  expect(tested.message).toMatch(/^Vercel’s MCP server doesn’t offer .*upload_file.*: Plovin can’t deploy/)
})

test('a long list of tools is read to the tenth page', async () => {
  // With one tool a page, 12 tools make 12 pages. Reading stops after the tenth, which leaves 10
  // tools.
  const tools = Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`tool${at}`, () => at]))
  const { connector, authorize } = await vendor({ tools, pageSize: 1 })
  await authorize()
  expect((await connector.status()).tools).toHaveLength(10)
})

/**
 * Skips the vendor's page and calls the redirect address with the given parameters. It returns
 * text and not a `Response`, so `authorize` doesn't abort and the listener's own verdict decides
 * the outcome.
 */
const answerWith = (parameters: Record<string, string>) => async (page: string) => {
  const redirect = new URL(page).searchParams.get('redirect_uri')
  const answer = await fetch(`${redirect}?${new URLSearchParams(parameters)}`)
  return answer.text()
}

// `judge` prefers `error_description` to `error`, and accepts a code only with exactly the state
// that was sent.
test.each([
  [
    'refuses',
    { error: 'access_denied', error_description: '<b>No</b>' },
    'Authorization was not granted: <b>No</b>.',
  ],
  [
    'comes from somebody else',
    { code: 'c', state: 'theirs' },
    'The browser returned an unexpected authorization response.',
  ],
  ['has no state', { code: 'c' }, 'The browser returned an unexpected authorization response.'],
])('an answer that %s ends the authorization without access', async (_, parameters, message) => {
  const { connector, authorize, calls } = await vendor()
  const { answer, ...outcome } = await authorize(answerWith(parameters))
  expect(outcome).toEqual({ ok: false, message })
  expect(answer).toContain('Authorization not completed')
  // The application's message keeps the description as it came, while the page escapes it: "<"
  // becomes "&#60;".
  expect(answer).not.toContain('<b>')
  expect(calls('POST /token')).toBe(0)
  expect(await connector.status()).toMatchObject({ authorized: false })
  // The next try starts afresh.
  expect(await authorize()).toMatchObject({ ok: true })
})

test('a window that the user closes can be canceled, and a late answer opens nothing', async () => {
  const { authorize } = await vendor()
  const stop = new AbortController()
  let late = ''
  const closed = async (page: string) => {
    late = new URL(page).searchParams.get('redirect_uri')!
    stop.abort()
  }
  // The helper gets the same controller that `closed` aborts once the page is open. By the time
  // this settles the listener is closed, so the late request finds nobody on that port.
  expect(await authorize(closed, stop)).toMatchObject({ ok: false, message: 'Authorization canceled.' })
  await expect(fetch(late)).rejects.toThrow()
})

test('only pages of the server’s own makers are opened', () => {
  setConfig(loadConfig({ PLOVIN_B2C_URL: 'https://accounts.acme.example' }))
  const own = hostedServer('plovin_platform')
  const linear = hostedServer('linear')
  expect(isTrustedPage(own, 'https://accounts.acme.example/account/allow')).toBe(true)
  expect(isTrustedPage(own, 'http://accounts.acme.example/account/allow')).toBe(false)
  expect(isTrustedPage(linear, 'https://auth.linear.app/x')).toBe(true)
  // The host merely begins with Linear's domain; what counts is how it ends.
  expect(isTrustedPage(linear, 'https://linear.app.thief.example/x')).toBe(false)
  // A page on this computer is accepted only when the server's own address is on this computer
  // too.
  expect(isTrustedPage(linear, 'http://127.0.0.1:4000/x')).toBe(false)
  expect(isTrustedPage(linear, 'file:///etc/passwd')).toBe(false)
})

async function signIn(user: string): Promise<void> {
  setIdTokenSource(async () => `e30.${btoa(JSON.stringify({ sub: user }))}.x`)
  // Fetches the token at once so that the new user is known before the next step:
  // `StoredOAuthProvider` reads `lastAccountId()` without waiting.
  await getIdToken()
}

test('whoever signs in on the same computer lets the application in themselves', async () => {
  const { authorize, connector, server } = await vendor()
  onTestFinished(() => setIdTokenSource(async () => null))
  await signIn('ana')
  await authorize()
  await signIn('bruno')
  expect(await connector.test()).toMatchObject({ ok: false, status: { authorized: false } })
  await authorize()
  const brunos = await readGrant(server.toolId)
  await signIn('ana')
  expect(await connector.test()).toMatchObject({ ok: true })
  await connector.forget!()
  expect(await connector.test()).toMatchObject({ ok: false })
  await signIn('bruno')
  // Ana's forgetting must leave Bruno's grant exactly as it was.
  expect(await readGrant(server.toolId)).toEqual(brunos)
})

test('what one person has begun stays theirs when another signs in meanwhile', async () => {
  const { authorize, connector, expireTokens } = await vendor()
  onTestFinished(() => setIdTokenSource(async () => null))
  await signIn('ana')
  const allowed = await authorize(async page => {
    // Bruno signs in after the page was opened but before the browser returns. The tokens must
    // still go to Ana, for whom the authorization began.
    await signIn('bruno')
    return fetch(page)
  })
  expect(allowed).toMatchObject({ ok: true })
  expect(await connector.status()).toMatchObject({ authorized: false })
  await signIn('ana')
  expect(await connector.test()).toMatchObject({ ok: true })

  // The server takes a refresh token only once: the next one must reach whom it is for.
  expireTokens()
  // Left running while Bruno signs in, so the renewed tokens arrive under another signed-in user.
  const renewing = connector.rotate!()
  await signIn('bruno')
  expect(await renewing).toMatchObject({ ok: true })
  expect(await connector.status()).toMatchObject({ authorized: false })
  await signIn('ana')
  // Expiring once more proves that the new refresh token was saved for Ana: the used one would be
  // refused.
  expireTokens()
  expect(await connector.test()).toMatchObject({ ok: true })
})
