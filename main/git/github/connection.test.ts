/*
 * Takes a GitHub connection through its life: sign-in by code, storage, renewal, refusal,
 * disconnect and change of user. `testGitHub` starts a double of GitHub for each test and leaves a
 * token stored, so a test that needs a fresh sign-in disconnects first. Answers set with
 * `github.plan` replace the double's own for the named request, and `github.calls()` shows which
 * requests were really sent. The pending sign-in, the settings and the source of the ID token
 * belong to their modules, not to a test, so the order of steps within each test matters.
 */
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { redact } from '../../core/process'
import { getIdToken, setIdTokenSource } from '../../session/id-token'
import { cancelConnect, disconnect, finishConnect, startConnect, status } from './connection'
import { pollForToken } from './device-flow'
import { testGitHub } from './for-tests'
import { githubApp, setGithubClientId } from './oauth-app'
import { getToken, hasToken, setToken } from './token-store'

/** GitHub tells in seconds how long a token lasts. */
const MINUTE = 60
/** The request for a new token, in exchange for the user's code or for an old one. */
const TOKEN_REQUEST = 'POST /oauth/access_token'

test('connects by a code, keeps the token sealed, and uses it again', async () => {
  const github = await testGitHub()
  await disconnect()
  expect(await status()).toMatchObject({ connected: false, valid: false, login: null, error: null })

  expect(await startConnect()).toMatchObject({ ok: true, data: { userCode: 'WDJB-MJHT', expiresInSec: 900 } })
  expect(github.shell.done).toEqual(['openAddress https://github.com/login/device'])

  // The list holds one repository, yet 37 is expected: with one on each page, the number of the
  // last page is the count.
  github.plan('GET /user/repos', { body: [{}], headers: { link: '<https://x/?page=37>; rel="last"' } })
  expect(await finishConnect()).toMatchObject({
    ok: true,
    data: {
      valid: true,
      login: 'ana',
      orgs: ['acme'],
      repoCount: 37,
      scopes: ['read:org', 'read:user', 'repo', 'workflow'],
    },
  })
  // The first call has cleared the pending sign-in, so a second one finds nothing to wait for.
  expect(await finishConnect()).toMatchObject({ ok: false, error: { code: 'not_pending' } })

  const token = String(await getToken('github'))
  const file = join(github.shell.app.path('userData'), 'mcp-github-token.bin')
  expect(readFileSync(file, 'utf8')).not.toContain(token)
  // The mask leaves out the bits for the kind of file; only the owner may read and write.
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(redact(`token ${token}`)).toBe('token [redacted GitHub token]')

  expect(await startConnect()).toMatchObject({ ok: true, data: { reused: true } })
  // Still the one page opened by the first start: a token that works is reused without the
  // browser.
  expect(github.shell.done).toHaveLength(1)
})

test('takes the client ID of an OAuth app from the user, and needs no new start', async () => {
  const github = await testGitHub()
  await disconnect()
  // Has to follow `testGitHub`, which sets a configuration with a client ID of its own.
  setConfig(loadConfig({ ...github.env, PLOVIN_GITHUB_CLIENT_ID: '' }))
  expect(await startConnect()).toMatchObject({
    ok: false,
    error: { message: expect.stringContaining('add the client ID') },
  })

  expect(githubApp()).toMatchObject({ clientId: null, fixed: false })
  expect(setGithubClientId('my app')).toMatchObject({ error: { code: 'validation_failed' } })
  // An ID of the right form is accepted here even if no app has it. Only the request for a code
  // brings that to light.
  expect(setGithubClientId('Ov23liMistyped')).toMatchObject({ ok: true })
  expect(await startConnect()).toMatchObject({ error: { message: expect.stringMatching(/doesn’t know/) } })

  const clientId = String(github.env.PLOVIN_GITHUB_CLIENT_ID)
  expect(setGithubClientId(` ${clientId} `)).toMatchObject({ data: { clientId, fixed: false } })
  expect(await startConnect()).toMatchObject({ data: { userCode: 'WDJB-MJHT' } })
})

test('ends when the user cancels, refuses or takes too long', async () => {
  const github = await testGitHub()
  await disconnect()
  await startConnect()
  // Not awaited: the call has to be in its pause between two questions when the cancel comes. The
  // abort ends that pause at once.
  const finishing = finishConnect()
  cancelConnect()
  expect(await finishing).toMatchObject({ ok: false, error: { message: 'Autorização cancelada.' } })

  const errors = ['access_denied', 'expired_token', 'device_flow_disabled']
  github.plan(TOKEN_REQUEST, ...errors.map(error => ({ body: { error } })))
  // `pollForToken` raises an interval of 0 to one second, so each poll pauses that long before its
  // first question.
  const device = { deviceCode: 'x', userCode: 'x', verificationUri: 'x', expiresInSec: 900, intervalSec: 0 }
  const polls = errors.map(() => pollForToken('x', device, new AbortController().signal).catch(String))
  // Sorted, because the three polls run side by side and any of them may get any planned answer.
  // `device_flow_disabled` has no sentence of its own and comes without a description, so the code
  // itself becomes the message.
  expect((await Promise.all(polls)).sort()).toEqual([
    'GitHubError: Autorização negada no GitHub.',
    'GitHubError: O código expirou. Tente conectar novamente.',
    'GitHubError: device_flow_disabled',
  ])
})

test('a new token outlives a lost connection, but no refusal, and without a key store only this run', async () => {
  const github = await testGitHub()
  const connect = async () => {
    // Without this, `startConnect` would reuse a working token from an earlier step, and
    // `finishConnect` would have no sign-in to finish.
    await disconnect()
    await startConnect()
    return finishConnect()
  }

  // Meets the check that `finishConnect` makes after storing the token, as `startConnect` asks for
  // no user when no token is stored. A lost connection says nothing against the token, so it
  // stays.
  github.plan('GET /user', 'break')
  expect(await connect()).toMatchObject({
    ok: false,
    error: { message: expect.stringContaining('Couldn’t reach') },
  })
  expect(await status()).toMatchObject({ valid: true })

  // A 401 on that same check does condemn the token, and `finishConnect` deletes it.
  github.plan('GET /user', { status: 401 }, { status: 401 })
  expect(await connect()).toMatchObject({
    ok: false,
    error: { message: expect.stringContaining('rejected') },
  })
  expect(await hasToken('github')).toBe(false)

  github.shell.keyStore.available = async () => false
  expect(await connect()).toMatchObject({ ok: true, data: { valid: true } })
  expect(await hasToken('github')).toBe(true)
  expect(readdirSync(github.shell.app.path('userData')).filter(name => name.includes('token'))).toEqual([])
})

test('renews a token once when it is about to expire', async () => {
  const github = await testGitHub()
  const countRenewals = () => github.calls().filter(call => call === TOKEN_REQUEST).length
  // With 20 minutes left the token is used as it is; with 10, below, it is renewed first.
  await github.connect(20 * MINUTE)
  await getToken('github')
  expect(countRenewals()).toBe(0)

  await github.connect(10 * MINUTE)
  // Another process has left its lock, and is gone.
  const lock = join(github.shell.app.path('userData'), 'mcp-github-token.bin.lock')
  writeFileSync(lock, '')
  // Dates the lock 31 seconds back, so that it counts as abandoned and doesn't hold up the
  // renewal.
  utimesSync(lock, new Date(), new Date(Date.now() - 31_000))

  // Both callers find the token about to expire, but have to share one renewal and get the same
  // new token.
  const [one, other] = await Promise.all([getToken('github'), getToken('github')])
  expect(one).toBe(other)
  expect(countRenewals()).toBe(1)
  expect(existsSync(lock)).toBe(false)
  expect(await status()).toMatchObject({ valid: true })
})

test('a renewed token counts although the disk is full, and doesn’t undo a disconnect', async () => {
  const github = await testGitHub()
  await github.connect(10 * MINUTE)
  const { seal } = github.shell.keyStore
  // Storing the renewed token now fails, so the second `getToken` can only give the same one from
  // memory.
  github.shell.keyStore.seal = () => Promise.reject(new Error('ENOSPC'))

  const renewed = await getToken('github')
  expect(await getToken('github')).toBe(renewed)
  expect(await status()).toMatchObject({ valid: true })

  github.shell.keyStore.seal = seal
  await github.connect(10 * MINUTE)
  // The user disconnects while the renewal is on its way.
  const realFetch = fetch
  // Disconnects after GitHub has answered but before the renewal sees the answer. Storing the new
  // token then would bring back a connection that the user has ended.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const response = await realFetch(...request)
    await disconnect()
    return response
  })

  await getToken('github')
  vi.unstubAllGlobals()
  expect(await hasToken('github')).toBe(false)
})

test('goes on with a new token when GitHub refuses the old one, until it refuses to renew', async () => {
  const github = await testGitHub()
  github.expireTokens()
  expect(await status()).toMatchObject({ valid: true })
  github.revokeTokens()
  // Still `connected`: `status` only reports a refused token, while `finishConnect` deletes one.
  const refused = { connected: true, valid: false, error: expect.stringContaining('Connect GitHub again.') }
  expect(await status()).toMatchObject(refused)

  // Counted after the refusal, to show that a further `status` doesn't try the renewal again.
  const renewals = github.calls().filter(call => call === TOKEN_REQUEST).length
  expect(await status()).toMatchObject(refused)
  expect(github.calls().filter(call => call === TOKEN_REQUEST)).toHaveLength(renewals)
})

test('a connection without the permission for workflow files works on, and is made anew when asked', async () => {
  const github = await testGitHub()
  // All the usual scopes but `workflow`. The token stays valid with a warning, and `startConnect`
  // won't reuse it.
  const { access_token: accessToken } = github.issueToken(['repo', 'read:org', 'read:user'])
  await setToken('github', { accessToken })
  expect(await status()).toMatchObject({ valid: true, error: expect.stringMatching(/^Connect GitHub again/) })
  expect(await startConnect()).toMatchObject({ data: { userCode: 'WDJB-MJHT' } })
  expect(await finishConnect()).toMatchObject({ data: { valid: true, error: null } })

  // The token of a GitHub App names no scopes: such an app has permissions of its own.
  const headers = { 'x-oauth-scopes': '' }
  // An empty header gives an empty list of scopes, which `lacksWorkflows` doesn't take for a
  // missing permission.
  github.plan('GET /user', { body: { login: 'ana' }, headers })
  expect(await status()).toMatchObject({ valid: true, scopes: [], error: null })
})

test('GitHub may stumble while the user types the code', async () => {
  const github = await testGitHub()
  await disconnect()
  const page = '<html>Unicorn!</html>'
  github.plan('POST /device/code', { status: 502, body: page })
  expect(await startConnect()).toMatchObject({ error: { message: 'GitHub answered 502.' } })

  await startConnect()
  // Two polls in a row fail, one with a page that isn't JSON and one without an answer. Both fall
  // within the minute of silence that `pollForToken` allows, so it asks a third time and gets the
  // token.
  github.plan(TOKEN_REQUEST, { status: 502, body: page }, 'break')
  expect(await finishConnect()).toMatchObject({ ok: true, data: { valid: true } })
})

test('whoever signs in on the same computer has a connection of their own', async () => {
  await testGitHub()
  const signIn = async (user: string) => {
    // Only the middle part matters here: it carries the user's identity in `sub`, by which the
    // stored tokens are kept apart.
    setIdTokenSource(async () => `e30.${btoa(JSON.stringify({ sub: user }))}.x`)
    await getIdToken()
  }
  // The source outlives the test, so it is put back to nobody signed in.
  onTestFinished(() => setIdTokenSource(async () => null))
  const unownedToken = await getToken('github')
  await signIn('ana')

  // This token was stored while nobody was known to be signed in, so whoever is may use it.
  expect(await getToken('github')).toBe(unownedToken)
  await setToken('github', { accessToken: 'of Ana' })

  await signIn('bruno')
  // Bruno gets neither Ana's token nor the unowned one, which served her before she stored her
  // own.
  expect(await status()).toMatchObject({ connected: false })
  // Must leave Ana's token alone, as the check after her next sign-in shows; her own disconnect
  // later spares Bruno's in the same way.
  await disconnect()
  await setToken('github', { accessToken: 'of Bruno' })
  await signIn('ana')
  expect(await getToken('github')).toBe('of Ana')

  await disconnect()
  expect(await hasToken('github')).toBe(false)

  await signIn('bruno')
  expect(await getToken('github')).toBe('of Bruno')
})
