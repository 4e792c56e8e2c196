// Signing in from the application. These routes have the form of a well-known identity service: one gives tokens for
// an email and a password, the other a new ID token for a refresh token. Refusals have that service's form, too.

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
    // Browsers let any page on the web send a form here, but not JSON.
    if (!/^application\/json\b/i.test(c.req.header('content-type') ?? '')) {
      return refuse(c, 'INVALID_CONTENT_TYPE')
    }
    const body = await c.req.json().catch(() => null)
    const account = await signInWithPassword(
      house,
      { email: body?.email, password: body?.password },
      // Services that are embedded in the application are asked for sign-ins by that alone.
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
