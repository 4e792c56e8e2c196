import { auth, type OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { expect, test } from 'vitest'
import { PASSWORD, send, testServices } from '../testing-server'

/** A program as the application is one: it keeps what it registered, and listens on another port every time. */
class Program implements OAuthClientProvider {
  port = 4000
  asked = ''
  private client?: OAuthClientInformationMixed
  private saved?: OAuthTokens
  private verifier = ''

  get redirectUrl() {
    return `http://127.0.0.1:${this.port}/callback`
  }
  get clientMetadata() {
    const redirect_uris = [this.redirectUrl]
    return { client_name: 'Plovin Arbenza', redirect_uris, token_endpoint_auth_method: 'none', scope: 'b2c' }
  }
  state() {
    return 'state'
  }
  clientInformation() {
    return this.client
  }
  saveClientInformation(client: OAuthClientInformationMixed) {
    this.client = client
  }
  tokens() {
    return this.saved
  }
  saveTokens(tokens: OAuthTokens) {
    this.saved = tokens
  }
  saveCodeVerifier(verifier: string) {
    this.verifier = verifier
  }
  codeVerifier() {
    return this.verifier
  }
  redirectToAuthorization(address: URL) {
    this.asked = address.href
  }
}

test('a program connects after its user has agreed, finds no tools, and can be disconnected', async () => {
  const server = await testServices()
  const email = 'ines@example.com'
  await server.signIn(email)
  const { PLOVIN_B2C_URL: base, PLOVIN_ACCOUNT_URL: portal } = server.services.addresses
  const serverUrl = `${base}/mcp`
  const program = new Program()
  const page = (path: string, body: unknown, token = '') =>
    send('POST', `${portal}/account/api${path}`, body, { origin: portal, authorization: `Bearer ${token}` })
  const agree = async (path = '/allow') => {
    const { token } = (await page('/sign-in', { email, password: PASSWORD })).data
    const wish = Object.fromEntries(new URL(program.asked).searchParams)
    const { address } = (await page(path, wish, token)).data
    return new URL(address)
  }

  expect(await auth(program, { serverUrl, scope: 'b2c' })).toBe('REDIRECT')
  expect((await fetch(program.asked)).status).toBe(200)
  expect((await agree('/refuse')).search).toBe('?error=access_denied&state=state')
  program.port = 4001
  expect(await auth(program, { serverUrl, scope: 'b2c' })).toBe('REDIRECT')
  const returned = await agree()
  expect([returned.origin, returned.pathname]).toEqual(['http://127.0.0.1:4001', '/callback'])
  const code = returned.searchParams.get('code') ?? ''
  expect(await auth(program, { serverUrl, authorizationCode: code })).toBe('AUTHORIZED')
  await expect(auth(program, { serverUrl, authorizationCode: code })).rejects.toThrow()

  const list = async () => {
    const client = new Client({ name: 'plovin-arbenza', version: '1.0.0' })
    await client.connect(new StreamableHTTPClientTransport(new URL(serverUrl), { authProvider: program }))
    const { tools } = await client.listTools()
    await client.close()
    return tools
  }
  expect(await list()).toEqual([])
  // An hour later the token is renewed; it opens nothing else meanwhile.
  server.clock.now = new Date(server.clock.now.getTime() + 3600_000)
  expect(await list()).toEqual([])
  const access = program.tokens()?.access_token
  const elsewhere = await send('GET', `${server.at.pipeline}/me`, undefined, {
    authorization: `Bearer ${access}`,
  })
  expect(elsewhere.status).toBe(401)

  const token = program.tokens()?.refresh_token ?? ''
  await send('POST', `${base}/oauth/revoke`, new URLSearchParams({ token, token_type_hint: 'refresh_token' }))
  await expect(list()).rejects.toThrow()
})

test.each([
  'http://thief.example/callback',
  'http://127.0.0.1.thief.example/callback',
  'https://127.0.0.1/callback',
  'http://127.0.0.1:4000/other',
])('a program at %s can’t register, and gets no code', async address => {
  const server = await testServices()
  const { PLOVIN_B2C_URL: base } = server.services.addresses
  const register = (redirect: string) =>
    send('POST', `${base}/oauth/register`, { client_name: 'Program', redirect_uris: [redirect] })
  expect((await register(address)).status).toBe(400)
  const { client_id } = await register('http://127.0.0.1/callback')
  const wish = {
    response_type: 'code',
    client_id,
    code_challenge: 'x'.repeat(43),
    code_challenge_method: 'S256',
  }
  const open = (redirect_uri: string) =>
    fetch(`${base}/account/allow?${new URLSearchParams({ ...wish, redirect_uri })}`)
  expect((await open('http://127.0.0.1:9/callback')).status).toBe(200)
  expect((await open(address)).status).toBe(400)
})
