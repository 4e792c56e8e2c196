// Stores what the MCP library learns during an authorization: it calls these methods by itself.

import { randomBytes } from 'node:crypto'
import type { OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { lastAccountId } from '../../session'
import { changeGrant, clearGrant, readGrant, withTokens } from './grants'
import type { HostedServer } from './servers'

/**
 * Apart from the last state it keeps no credentials itself: reads go through `readGrant` and
 * writes through `changeGrant`, so what the library saves in one step is found in the next.
 */
export class StoredOAuthProvider implements OAuthClientProvider {
  /** A random text that the browser brings back, so that nobody else can answer in its place. */
  lastState: string | null = null
  /**
   * Fixed when the provider is created. If somebody else signs in before the browser returns or a
   * renewal ends, the tokens still go to the user who began.
   */
  private readonly user = lastAccountId()

  constructor(
    private readonly server: HostedServer,
    readonly redirectUrl: string,
    readonly redirectToAuthorization: (url: URL) => void,
  ) {}

  /**
   * The method `none` means that the application has no client secret; the PKCE verifier ties the
   * code to this authorization instead.
   */
  get clientMetadata() {
    return {
      client_name: 'Plovin Arbenza',
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      scope: this.server.scope,
    }
  }

  state(): string {
    // 16 random bytes give 32 hex characters. Each call replaces the last state, so an answer to
    // an earlier request no longer matches.
    this.lastState = randomBytes(16).toString('hex')
    return this.lastState
  }

  clientInformation = async () => (await this.grant()).client

  saveClientInformation = (client: OAuthClientInformationMixed) =>
    this.change(grant => ({ ...grant, client }))

  tokens = async () => (await this.grant()).tokens

  saveTokens = (tokens: OAuthTokens) => this.change(grant => withTokens(grant, tokens))

  saveCodeVerifier = (verifier: string) => this.change(grant => ({ ...grant, verifier }))

  async codeVerifier(): Promise<string> {
    const { verifier } = await this.grant()
    if (!verifier) throw new Error('No PKCE verifier for this authorization.')
    return verifier
  }

  saveDiscoveryState = (discovery: OAuthDiscoveryState) => this.change(grant => ({ ...grant, discovery }))

  discoveryState = async () => (await this.grant()).discovery

  async invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    // The other scopes are also the names of the grant's fields: `tokens` clears the tokens but
    // leaves client, verifier and discovery.
    if (scope === 'all') await clearGrant(this.server.toolId, this.user)
    else await this.change(grant => ({ ...grant, [scope]: undefined }))
  }

  private grant = () => readGrant(this.server.toolId, this.user)
  private change = (change: Parameters<typeof changeGrant>[1]) =>
    changeGrant(this.server.toolId, change, this.user)
}
