// Signing in to the GitHub double by a code, and renewing a token. The user has always approved already; a test that
// wants them to hesitate plans the answers.

import { randomBytes } from 'node:crypto'
import type { Hono } from 'hono'
import { CLIENT_ID, type GitHubState, SCOPES } from './state'

export function addSignIn(app: Hono, state: GitHubState): void {
  /** With what each is for. */
  const codes = new Map<string, readonly string[]>()

  app.post('/device/code', async c => {
    const { client_id, scope } = await c.req.parseBody()
    if (client_id !== CLIENT_ID) return c.json({ error: 'Not Found' }, 404)
    if (!scope) return c.json({ error: 'invalid_scope', error_description: 'No scope.' })
    const code = randomBytes(20).toString('hex')
    const wanted = String(scope).split(/[ ,]+/)
    codes.set(
      code,
      SCOPES.filter(known => wanted.includes(known)),
    )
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
      const used = state.tokens.find(({ refresh }) => refresh === sent.refresh_token)
      if (!used) {
        return c.json({ error: 'bad_refresh_token', error_description: 'The refresh token is incorrect.' })
      }
      state.tokens = state.tokens.filter(known => known !== used)
      return c.json(state.issueToken(used.scopes))
    }
    if (sent.grant_type !== 'urn:ietf:params:oauth:grant-type:device_code') {
      return c.json({ error: 'unsupported_grant_type' })
    }
    const code = String(sent.device_code)
    const scopes = codes.get(code)
    if (!codes.delete(code)) return c.json({ error: 'incorrect_device_code' })
    return c.json(state.issueToken(scopes))
  })
}
