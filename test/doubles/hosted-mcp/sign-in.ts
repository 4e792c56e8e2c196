// How programs are let into the hosted server: registration, approval in the browser, tokens and their renewal.

import { randomBytes } from 'node:crypto'
import type { Hono } from 'hono'

const secret = (kind: string) => `${kind}_${randomBytes(16).toString('hex')}`

export class Grants {
  /** With the addresses that each may send the browser back to. */
  readonly clients = new Map<string, string[]>()
  readonly codes = new Set<string>()
  private access = new Set<string>()
  private refresh = new Set<string>()

  accepts = (authorization = '') => this.access.has(authorization.replace(/^Bearer /, ''))

  issue() {
    const tokens = { access_token: secret('access'), refresh_token: secret('refresh') }
    this.access.add(tokens.access_token)
    this.refresh.add(tokens.refresh_token)
    return { ...tokens, token_type: 'Bearer', expires_in: 3600 }
  }

  /** A refresh token works once. */
  renews = (token: string) => this.refresh.delete(token)
  expire = () => this.access.clear()
  revoke() {
    this.access.clear()
    this.refresh.clear()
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
    const client = secret('client')
    const sent = await c.req.json()
    grants.clients.set(client, sent.redirect_uris)
    return c.json({ ...sent, client_id: client }, 201)
  })
  app.get('/authorize', c => {
    const { redirect_uri: redirect = '', state = '', client_id: client = '' } = c.req.query()
    if (!grants.clients.get(client)?.includes(redirect)) {
      return c.text('This program isn’t known here, or not with this address.', 400)
    }
    const code = secret('code')
    grants.codes.add(code)
    return c.redirect(`${redirect}?${new URLSearchParams({ code, state })}`)
  })
  app.post('/token', async c => {
    const form = new URLSearchParams(await c.req.text())
    const granted =
      form.get('grant_type') === 'refresh_token'
        ? grants.renews(form.get('refresh_token') ?? '')
        : grants.codes.delete(form.get('code') ?? '')
    return granted ? c.json(grants.issue()) : c.json({ error: 'invalid_grant' }, 400)
  })
  app.post('/revoke', c => {
    grants.revoke()
    return c.body(null, 200)
  })
}
