// Signing in to GitHub by a code that the user types on its website, and renewing a token. There is no website: the
// user has always approved already. A test that wants them to hesitate or to refuse plans the answers.

import { randomBytes } from 'node:crypto'
import type { Hono } from 'hono'
import { CLIENT_ID, type GitHubState, SCOPES } from './state'

export function addSignIn(app: Hono, state: GitHubState): void {
  /** The codes that still wait for their token, each with the scopes that it is for. */
  const scopesByCode = new Map<string, readonly string[]>()

  app.post('/device/code', async c => {
    const { client_id, scope } = await c.req.parseBody()
    if (client_id !== CLIENT_ID) return c.json({ error: 'Not Found' }, 404)
    if (!scope) return c.json({ error: 'invalid_scope', error_description: 'No scope.' })
    const code = randomBytes(20).toString('hex')
    const wantedScopes = String(scope).split(/[ ,]+/)
    const grantedScopes = SCOPES.filter(each => wantedScopes.includes(each))
    scopesByCode.set(code, grantedScopes)
    return c.json({
      device_code: code,
      user_code: 'WDJB-MJHT',
      verification_uri: 'https://github.com/login/device',
      expires_in: 900,
      interval: 1,
    })
  })

  app.post('/oauth/access_token', async c => {
    const sent = await c.req.parseBody()
    if (sent.client_id !== CLIENT_ID) return c.json({ error: 'incorrect_client_credentials' })

    if (sent.grant_type === 'refresh_token') {
      const oldToken = state.tokens.find(({ refresh }) => refresh === sent.refresh_token)
      if (!oldToken) {
        return c.json({ error: 'bad_refresh_token', error_description: 'The refresh token is incorrect.' })
      }
      // It works once: the old token and its renewal are gone.
      state.tokens = state.tokens.filter(issued => issued !== oldToken)
      return c.json(state.issueToken(oldToken.scopes))
    }

    if (sent.grant_type !== 'urn:ietf:params:oauth:grant-type:device_code') {
      return c.json({ error: 'unsupported_grant_type' })
    }
    const code = String(sent.device_code)
    const scopes = scopesByCode.get(code)
    if (!scopesByCode.delete(code)) return c.json({ error: 'incorrect_device_code' })
    return c.json(state.issueToken(scopes))
  })
}
