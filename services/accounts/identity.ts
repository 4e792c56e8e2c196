// The sign-in interface that clients know from outside identity services: email and password for tokens, and a
// refresh token for a new ID token. It has its own form of refusals.

import { type Context, Hono } from 'hono'
import type { House } from '../house'
import { placeOf } from '../http/source'
import { openSession, renewSession } from './sessions'
import { signInWithPassword } from './sign-in'
import { TOKEN_SECONDS } from './tokens'

const refuse = (c: Context, message: string) => c.json({ error: { code: 400, message } }, 400)

function answerFailures(app: Hono): Hono {
  return app.onError((error, c) => {
    console.error('[services] sign-in', error)
    return c.json({ error: { code: 500, message: 'INTERNAL_ERROR' } }, 500)
  })
}

export function identityApp(house: House): Hono {
  const app = answerFailures(new Hono())
  app.post('/accounts:signInWithPassword', async c => {
    // A page on the web can send a form without asking, but not this.
    if (!/^application\/json\b/i.test(c.req.header('content-type') ?? '')) {
      return refuse(c, 'INVALID_CONTENT_TYPE')
    }
    const given = await c.req.json().catch(() => null)
    const account = await signInWithPassword(
      house,
      { email: given?.email, password: given?.password },
      { isApplication: house.embedded, ...placeOf(house, c) },
    )
    if (typeof account === 'string') return refuse(c, account)
    const session = await openSession(house, account, 'app')
    if (!session) return refuse(c, 'INVALID_LOGIN_CREDENTIALS')
    const { idToken, refreshToken } = session
    return c.json({
      localId: account.id,
      email: account.email,
      displayName: account.displayName,
      idToken,
      refreshToken,
      expiresIn: String(TOKEN_SECONDS),
      registered: true,
    })
  })
  return app
}

export function tokenApp(house: House): Hono {
  const app = answerFailures(new Hono())
  app.post('/token', async c => {
    const form = new URLSearchParams(await c.req.text())
    const refreshToken = form.get('refresh_token')
    if (form.get('grant_type') !== 'refresh_token' || !refreshToken) return refuse(c, 'MISSING_REFRESH_TOKEN')
    const renewed = await renewSession(house, refreshToken, 'app')
    if (!renewed) return refuse(c, 'INVALID_REFRESH_TOKEN')
    return c.json({
      id_token: renewed.idToken,
      access_token: renewed.idToken,
      token_type: 'Bearer',
      expires_in: String(TOKEN_SECONDS),
      refresh_token: refreshToken,
      user_id: renewed.userId,
    })
  })
  return app
}
