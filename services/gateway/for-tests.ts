// A program that connects to the hosted MCP server, and its user who lets it.

import { auth, type OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { PASSWORD, send } from '../for-tests/server'
import type { Addresses } from '../index'

/** A program as the application is one: it keeps what it registered, and listens on another port every time. */
export class Program implements OAuthClientProvider {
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

  async connect(serverUrl: string): Promise<Client> {
    const client = new Client({ name: 'plovin-arbenza', version: '1.0.0' })
    await client.connect(new StreamableHTTPClientTransport(new URL(serverUrl), { authProvider: this }))
    return client
  }
}

interface Person {
  email: string
  password?: string
}

/** The user's answer on the account pages: where the browser goes then. */
export async function answerFor(
  program: Program,
  { PLOVIN_ACCOUNT_URL: portal }: Addresses,
  { email, password = PASSWORD }: Person,
  path = '/allow',
): Promise<URL> {
  const page = (path: string, body: unknown, token = '') =>
    send('POST', `${portal}/account/api${path}`, body, { origin: portal, authorization: `Bearer ${token}` })
  const { token } = (await page('/sign-in', { email, password })).data
  const wish = Object.fromEntries(new URL(program.asked).searchParams)
  return new URL((await page(path, wish, token)).data.address)
}

/** As an AI assistant that its user has signed in. */
export async function assistantOf(addresses: Addresses, person: Person): Promise<Client> {
  const program = new Program()
  const serverUrl = `${addresses.PLOVIN_B2C_URL}/mcp`
  await auth(program, { serverUrl, scope: 'b2c' })
  const authorizationCode = (await answerFor(program, addresses, person)).searchParams.get('code') ?? ''
  await auth(program, { serverUrl, authorizationCode })
  return program.connect(serverUrl)
}
