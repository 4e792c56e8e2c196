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
/** Where the codes are kept that programs exchange for their tokens. */
const CODES = 'code of a program'
const CODE_LASTS_MS = 60_000
/** The only scope there is. The application itself asks for it by this name when it connects to this server's tools. */
const SCOPE = 'b2c'

/**
 * The address where a program waits for the answer. Any port and
 * path will do, but it must be on the user's own computer.
 */
const Redirect = z.string().regex(/^http:\/\/(127\.0\.0\.1|localhost)(:\d{1,5})?(\/[^\s\\#]*)?$/)

const Registration = z.object({
  client_name: z.string().trim().min(1).max(100).default(NAMELESS),
  redirect_uris: z.array(Redirect).min(1).max(10),
  token_endpoint_auth_method: z.literal('none').default('none'),
})

/** What a program asks for when it sends its user to the account pages. */
export const ConnectRequest = z.object({
  response_type: z.literal('code'),
  client_id: z.string().max(500),
  redirect_uri: Redirect,
  code_challenge: z.string().regex(/^[\w-]{43}$/),
  code_challenge_method: z.literal('S256'),
  state: z.string().max(1000).optional(),
})
export type ConnectRequest = z.infer<typeof ConnectRequest>

/** What an agreement holds until the program fetches its tokens: what it asked for, and who has agreed. */
interface Grant {
  wish: ConnectRequest
  account: Account
}

export interface Connections {
  app: Hono
  /** The name that the program registered with, or null when it never did. */
  clientName(clientId: string): string | null
  /** Where to send the browser after the user's answer. `account` null: the user has refused. */
  answer(request: ConnectRequest, account: Account | null): Promise<string>
}

export function connections(house: House): Connections {
  return {
    app: connectionsApp(house),
    clientName: clientId => clientName(house, clientId),
    answer: (request, account) => addressWithAnswer(house, request, account),
  }
}

function connectionsApp(house: House): Hono {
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
    const registration = Registration.safeParse(await c.req.json().catch(() => null))
    if (!registration.success) {
      return c.json(
        { error: 'invalid_client_metadata', error_description: registration.error.issues[0]?.message },
        400,
      )
    }
    const grants = {
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      scope: SCOPE,
    }
    const clientId = clientIdFor(house, registration.data.client_name)
    return c.json({ client_id: clientId, ...registration.data, ...grants }, 201)
  })

  app.post('/oauth/token', async c => {
    c.header('cache-control', 'no-store')
    const form = new URLSearchParams(await c.req.text())
    const isRenewal = form.get('grant_type') === 'refresh_token'
    const tokens = isRenewal
      ? await renewTokens(house, form)
      : await exchangeCode(house, form, sourceOf(house, c))
    if (!tokens) return c.json({ error: 'invalid_grant' }, 400)
    return c.json({
      access_token: tokens.accessToken,
      refresh_token: tokens.refreshToken,
      token_type: 'Bearer',
      expires_in: TOKEN_SECONDS,
      scope: SCOPE,
    })
  })

  app.post('/oauth/revoke', async c => {
    const token = new URLSearchParams(await c.req.text()).get('token') ?? ''
    const claim = await readToken(house, token)
    // Programs may send either of their two tokens.
    await house.db
      .deleteFrom('sessions')
      .where('kind', '=', 'mcp')
      .where(of => of.or([of('refresh_hash', '=', hashOf(token)), of('id', '=', claim?.sessionId ?? '')]))
      .execute()
    return c.body(null, 200)
  })
  return app
}

interface ProgramTokens {
  accessToken: string
  refreshToken: string
}

/** A new access token. Null when the program's session has ended. */
async function renewTokens(house: House, form: URLSearchParams): Promise<ProgramTokens | null> {
  const refreshToken = form.get('refresh_token') ?? ''
  const renewed = await renewSession(house, refreshToken, 'mcp')
  return renewed && { accessToken: renewed.idToken, refreshToken }
}

/**
 * The first tokens, for the code that the program got when its
 * user agreed. Null when anything about it isn't as it must be.
 */
async function exchangeCode(
  house: House,
  form: URLSearchParams,
  source: string,
): Promise<ProgramTokens | null> {
  // A code counts once, also when what comes with it is wrong.
  const grant = await takeKept<Grant>(house, CODES, hashOf(form.get('code') ?? ''))
  if (!grant || !isForGrant(form, grant)) return null

  // The user has agreed on the account pages, where they were fully signed in. So no code by mail is asked for.
  const session = await openSession(house, grant.account, 'mcp', { hasSecondFactor: true })
  if (!session) return null
  const program = JSON.stringify(clientName(house, grant.wish.client_id))
  logForOperator(house, source, `Connected ${program}: ${grant.account.email}`)
  return { accessToken: session.idToken, refreshToken: session.refreshToken }
}

/** Whether the request for tokens comes from the program that the user has agreed to: only that knows the verifier. */
function isForGrant(form: URLSearchParams, { wish }: Grant): boolean {
  const challenge = createHash('sha256')
    .update(form.get('code_verifier') ?? '')
    .digest('base64url')
  return (
    form.get('grant_type') === 'authorization_code' &&
    wish.client_id === form.get('client_id') &&
    wish.redirect_uri === form.get('redirect_uri') &&
    isSameText(wish.code_challenge, challenge)
  )
}

/**
 * The id carries the program's name and a seal, so that nothing
 * has to be stored for programs that only ever register.
 */
function clientIdFor(house: House, name: string): string {
  const encodedName = Buffer.from(name).toString('base64url')
  const seal = createHmac('sha256', house.keys.signing).update(`client ${encodedName}`).digest('base64url')
  return `${encodedName}.${seal}`
}

function clientName(house: House, clientId: string): string | null {
  const name = Buffer.from(clientId.split('.')[0] ?? '', 'base64url').toString('utf8')
  if (!name || !isSameText(clientIdFor(house, name), clientId)) return null
  return programName(name) || NAMELESS
}

async function addressWithAnswer(
  house: House,
  request: ConnectRequest,
  account: Account | null,
): Promise<string> {
  if (!clientName(house, request.client_id)) {
    throw new Refusal('validation_failed', 'This program isn’t known here.')
  }

  const address = new URL(request.redirect_uri)
  if (account) {
    const code = newSecret()
    const grant: Grant = { wish: request, account }
    await keepBriefly(house, CODES, hashOf(code), grant, CODE_LASTS_MS)
    address.searchParams.set('code', code)
  } else {
    address.searchParams.set('error', 'access_denied')
  }
  if (request.state !== undefined) address.searchParams.set('state', request.state)
  return address.href
}

/** Compares in a time that doesn't tell how much of the text is right. */
function isSameText(expected: string, given: string): boolean {
  const expectedBytes = Buffer.from(expected)
  const givenBytes = Buffer.from(given)
  return expectedBytes.length === givenBytes.length && timingSafeEqual(expectedBytes, givenBytes)
}
