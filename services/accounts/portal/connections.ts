// Lets another program in after its user has agreed on the account pages: OAuth with PKCE, as programs that use MCP
// servers speak it. Such programs run on their user's computer, so an agreement only ever goes to one there.

import { createHash, createHmac, timingSafeEqual } from 'node:crypto'
import { Hono } from 'hono'
import { z } from 'zod'
import { programName } from '../../../common/texts'
import { type House, hashOf, newSecret } from '../../house'
import { Refusal } from '../../http/refusal'
import { logForOperator, sourceOf } from '../../http/source'
import { keepBriefly, takeKept } from '../../storage/passing'
import { type Account, openSession, renewSession } from '../sessions'
import { readToken, TOKEN_SECONDS } from '../tokens'

const NAMELESS = 'A program'
const CODE = 'code of a program'
const CODE_LASTS_MS = 60_000
const SCOPE = 'b2c'

/** A program listens on another port every time, and each has a path of its own: only the computer counts. */
const Redirect = z.string().regex(/^http:\/\/(127\.0\.0\.1|localhost)(:\d{1,5})?(\/[^\s\\#]*)?$/)

const Registration = z.object({
  client_name: z.string().trim().min(1).max(100).default(NAMELESS),
  redirect_uris: z.array(Redirect).min(1).max(10),
  token_endpoint_auth_method: z.literal('none').default('none'),
})

/** What a program asks for when it sends its user to the account pages. */
export const Wish = z.object({
  response_type: z.literal('code'),
  client_id: z.string().max(500),
  redirect_uri: Redirect,
  code_challenge: z.string().regex(/^[\w-]{43}$/),
  code_challenge_method: z.literal('S256'),
  state: z.string().max(1000).optional(),
})
export type Wish = z.infer<typeof Wish>

export interface Connections {
  app: Hono
  /** The name that the program registered with, or null when it never did. */
  clientName(clientId: string): string | null
  /** Where to send the browser after the user's answer; `account` null refuses. */
  answer(wish: Wish, account: Account | null): Promise<string>
}

export function connections(house: House): Connections {
  // The id carries the name and a seal, so that nothing has to be stored for programs that only ever register.
  const clientId = (name: string) => {
    const text = Buffer.from(name).toString('base64url')
    return `${text}.${createHmac('sha256', house.keys.signing).update(`client ${text}`).digest('base64url')}`
  }
  const clientName = (id: string) => {
    const name = Buffer.from(id.split('.')[0] ?? '', 'base64url').toString('utf8')
    return name && sameText(clientId(name), id) ? programName(name) || NAMELESS : null
  }

  const app = new Hono()
  const resource = `${house.address}/mcp`
  app.on('GET', ['/.well-known/oauth-protected-resource', '/.well-known/oauth-protected-resource/mcp'], c =>
    c.json({ resource, authorization_servers: [house.address], scopes_supported: [SCOPE] }),
  )
  app.get('/.well-known/oauth-authorization-server', c =>
    c.json({
      issuer: house.address,
      authorization_endpoint: `${house.address}/account/allow`,
      token_endpoint: `${house.address}/oauth/token`,
      registration_endpoint: `${house.address}/oauth/register`,
      revocation_endpoint: `${house.address}/oauth/revoke`,
      scopes_supported: [SCOPE],
      response_types_supported: ['code'],
      grant_types_supported: ['authorization_code', 'refresh_token'],
      token_endpoint_auth_methods_supported: ['none'],
      code_challenge_methods_supported: ['S256'],
    }),
  )

  app.post('/oauth/register', async c => {
    const read = Registration.safeParse(await c.req.json().catch(() => null))
    if (!read.success) {
      return c.json(
        { error: 'invalid_client_metadata', error_description: read.error.issues[0]?.message },
        400,
      )
    }
    const grants = {
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      scope: SCOPE,
    }
    return c.json({ client_id: clientId(read.data.client_name), ...read.data, ...grants }, 201)
  })

  app.post('/oauth/token', async c => {
    c.header('cache-control', 'no-store')
    const form = new URLSearchParams(await c.req.text())
    const tokens = (accessToken: string, refreshToken: string) =>
      c.json({
        access_token: accessToken,
        refresh_token: refreshToken,
        token_type: 'Bearer',
        expires_in: TOKEN_SECONDS,
        scope: SCOPE,
      })

    if (form.get('grant_type') === 'refresh_token') {
      const refreshToken = form.get('refresh_token') ?? ''
      const renewed = await renewSession(house, refreshToken, 'mcp')
      return renewed ? tokens(renewed.idToken, refreshToken) : c.json({ error: 'invalid_grant' }, 400)
    }
    const granted = await takeKept<{ wish: Wish; account: Account }>(
      house,
      CODE,
      hashOf(form.get('code') ?? ''),
    )
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url')
    if (
      form.get('grant_type') !== 'authorization_code' ||
      !granted ||
      granted.wish.client_id !== form.get('client_id') ||
      granted.wish.redirect_uri !== form.get('redirect_uri') ||
      !sameText(granted.wish.code_challenge, proof)
    ) {
      return c.json({ error: 'invalid_grant' }, 400)
    }
    const session = await openSession(house, granted.account, 'mcp', true)
    if (!session) return c.json({ error: 'invalid_grant' }, 400)
    const program = clientName(granted.wish.client_id)
    logForOperator(
      house,
      sourceOf(house, c),
      `Connected ${JSON.stringify(program)}: ${granted.account.email}`,
    )
    return tokens(session.idToken, session.refreshToken)
  })

  app.post('/oauth/revoke', async c => {
    const token = new URLSearchParams(await c.req.text()).get('token') ?? ''
    const claim = await readToken(house, token)
    await house.db
      .deleteFrom('sessions')
      .where('kind', '=', 'mcp')
      .where(of => of.or([of('refresh_hash', '=', hashOf(token)), of('id', '=', claim?.sessionId ?? '')]))
      .execute()
    return c.body(null, 200)
  })

  return {
    app,
    clientName,
    async answer(wish, account) {
      if (!clientName(wish.client_id)) {
        throw new Refusal('validation_failed', 'This program isn’t known here.')
      }
      const address = new URL(wish.redirect_uri)
      if (account) {
        const code = newSecret()
        await keepBriefly(house, CODE, hashOf(code), { wish, account }, CODE_LASTS_MS)
        address.searchParams.set('code', code)
      } else {
        address.searchParams.set('error', 'access_denied')
      }
      if (wish.state !== undefined) address.searchParams.set('state', wish.state)
      return address.href
    },
  }
}

const sameText = (one: string, other: string) => {
  const a = Buffer.from(one)
  const b = Buffer.from(other)
  return a.length === b.length && timingSafeEqual(a, b)
}
