// How programs are let into a hosted MCP server: by standard OAuth, with registration, approval in the browser, and
// tokens that can be renewed. The user approves at once: whoever opens the address for it is sent back with a code. It
// checks which program comes and where it is sent back to, but not the proof that belongs to a code (PKCE), and tokens
// don't expire by the clock.

import { randomBytes } from 'node:crypto'
import type { Hono } from 'hono'

const newSecret = (kind: string) => `${kind}_${randomBytes(16).toString('hex')}`

/** Who may come in. */
export class Grants {
  /** The programs that have registered, with the addresses that each may send the browser back to. */
  readonly clients = new Map<string, string[]>()
  /** Those that can still be exchanged for tokens: each works once. */
  readonly codes = new Set<string>()
  readonly #accessTokens = new Set<string>()
  readonly #refreshTokens = new Set<string>()

  /** By the header of a request. */
  accepts(authorization = ''): boolean {
    return this.#accessTokens.has(authorization.replace(/^Bearer /, ''))
  }

  issue() {
    const tokens = { access_token: newSecret('access'), refresh_token: newSecret('refresh') }
    this.#accessTokens.add(tokens.access_token)
    this.#refreshTokens.add(tokens.refresh_token)
    return { ...tokens, token_type: 'Bearer', expires_in: 3600 }
  }

  /** False: the token isn't known, or was used already. */
  spendRefreshToken(token: string): boolean {
    return this.#refreshTokens.delete(token)
  }

  /** Programs have to renew their tokens. */
  expire(): void {
    this.#accessTokens.clear()
  }

  /** The user has to approve again. */
  revoke(): void {
    this.#accessTokens.clear()
    this.#refreshTokens.clear()
  }
}

// biome-ignore lint/suspicious/noExplicitAny: the application has variables of its own
export function addSignIn(app: Hono<any>, grants: Grants): void {
  app.get('/.well-known/oauth-protected-resource/*', c => {
    const { origin } = new URL(c.req.url)
    return c.json({ resource: `${origin}/vendor/mcp`, authorization_servers: [`${origin}/vendor`] })
  })
  app.get('/.well-known/oauth-authorization-server/*', c => {
    const issuer = `${new URL(c.req.url).origin}/vendor`
    return c.json({
      issuer,
      authorization_endpoint: `${issuer}/authorize`,
      token_endpoint: `${issuer}/token`,
      registration_endpoint: `${issuer}/register`,
      revocation_endpoint: `${issuer}/revoke`,
      response_types_supported: ['code'],
      token_endpoint_auth_methods_supported: ['none'],
      code_challenge_methods_supported: ['S256'],
    })
  })

  app.post('/register', async c => {
    const clientId = newSecret('client')
    const registration = await c.req.json()
    grants.clients.set(clientId, registration.redirect_uris)
    return c.json({ ...registration, client_id: clientId }, 201)
  })

  app.get('/authorize', c => {
    const { redirect_uri: redirect = '', state = '', client_id: clientId = '' } = c.req.query()
    if (!grants.clients.get(clientId)?.includes(redirect)) {
      return c.text('This program isn’t known here, or not with this address.', 400)
    }
    const code = newSecret('code')
    grants.codes.add(code)
    return c.redirect(`${redirect}?${new URLSearchParams({ code, state })}`)
  })

  app.post('/token', async c => {
    const form = new URLSearchParams(await c.req.text())
    const isGranted =
      form.get('grant_type') === 'refresh_token'
        ? grants.spendRefreshToken(form.get('refresh_token') ?? '')
        : grants.codes.delete(form.get('code') ?? '')
    return isGranted ? c.json(grants.issue()) : c.json({ error: 'invalid_grant' }, 400)
  })

  app.post('/revoke', c => {
    grants.revoke()
    return c.body(null, 200)
  })
}
