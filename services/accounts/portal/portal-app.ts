// The account pages: choosing a password by a one-time link, passkeys, and letting another program in. They are the
// only part of the services that people meet in their browser.

import font from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline'
import { type Context, Hono } from 'hono'
import { z } from 'zod'
import { type House, portalAddress } from '../../house'
import { answerFailures } from '../../http/answers'
import { readBody } from '../../http/body'
import { Refusal } from '../../http/refusal'
import type { Attempts } from '../attempts'
import { type Holder, holderOf, isComplete, signedOut } from '../callers'
import { Email } from '../email'
import { linkOf, PASSWORD_PAGE, useLink } from '../links'
import { oneUse } from '../one-use'
import { PASSWORD_LENGTH } from '../passwords'
import { openSession } from '../sessions'
import { signInWithPassword, toAccount } from '../sign-in'
import { sendCode, verifyCode } from '../two-factor'
import { connections, Wish } from './connections'
import { accountPage, allowPage, messagePage, passkeyPage, passwordPage } from './pages'
import { acceptPasskey, NewPasskey, PasskeyAnswer, passkeyUses } from './passkeys'
import style from './portal.css?raw'
import script from './portal.js?raw'

const FILES = [
  ['portal.css', 'text/css; charset=utf-8', style],
  ['portal.js', 'text/javascript; charset=utf-8', script],
  ['inter.woff2', 'font/woff2', Buffer.from(font.slice(font.indexOf(',') + 1), 'base64')],
] as const

const CHALLENGE_LASTS_MS = 5 * 60_000

/** Where the application waits for its sign-in. Tokens go nowhere else. */
const CALLBACK = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})\/done$/

interface WithHolder {
  Variables: { holder: Holder }
}

const Chosen = z.object({
  link: z.string().max(100),
  email: Email.nullish(),
  password: z
    .string()
    .min(PASSWORD_LENGTH.min, `Use at least ${PASSWORD_LENGTH.min} characters.`)
    .max(PASSWORD_LENGTH.max, 'This password is too long.'),
})
const Credentials = z.object({ email: z.string(), password: z.string() })
const Changes = z.object({
  displayName: z.string().trim().min(1, 'Enter your name.').max(100).optional(),
  twoFactor: z.boolean().optional(),
})

const SIGN_IN_REFUSED = {
  INVALID_EMAIL: 'Enter a valid email and password.',
  MISSING_PASSWORD: 'Enter a valid email and password.',
  INVALID_LOGIN_CREDENTIALS: 'Invalid email or password.',
  TOO_MANY_ATTEMPTS_TRY_LATER: 'Too many attempts. Try again in a few minutes.',
  USER_DISABLED: 'This account is deactivated.',
}

export function portalApp(house: House, attempts: Attempts): Hono<WithHolder> {
  const app = new Hono<WithHolder>()
  answerFailures(app)
  const origin = new URL(portalAddress(house)).origin
  const challenges = oneUse<true>(house.now, CHALLENGE_LASTS_MS)
  const question = { origin, asked: (challenge: string) => challenges.take(challenge) ?? false }

  // The docs use them too, under the server's other name.
  for (const [file, type, content] of FILES) {
    app.get(`/account/${file}`, c =>
      c.body(content, 200, { 'content-type': type, 'cache-control': 'no-cache' }),
    )
  }

  const programs = connections(house)
  app.route('/', programs.app)

  app.use(async (c, next) => {
    // Passkeys belong to the name in the address, so everybody meets these pages under the same one.
    if (
      c.req.method === 'GET' &&
      c.req.header('host') === new URL(house.address).host &&
      house.address !== origin
    ) {
      return c.redirect(c.req.url.replace(house.address, origin))
    }
    await next()
    c.header('cache-control', 'no-store')
    c.header('referrer-policy', 'same-origin')
    c.header('x-content-type-options', 'nosniff')
    c.header(
      'content-security-policy',
      "default-src 'self'; img-src data:; frame-ancestors 'none'; base-uri 'none'",
    )
  })

  app.get('/account', c => c.html(accountPage()))

  app.get('/desktop-passkey', async c => {
    const callback = c.req.query('callback') ?? ''
    if (!isCallback(callback)) {
      return c.html(
        messagePage('This link doesn’t work', 'Start again from the sign-in of Plovin Arbenza.'),
        400,
      )
    }
    const any = await house.db.selectFrom('passkeys').select('id').limit(1).executeTakeFirst()
    if (any) return c.html(passkeyPage())
    const error = 'No passkey is set up on this server. Sign in with your email and password.'
    return c.redirect(`${callback}#${new URLSearchParams({ error })}`)
  })

  app.get(`${PASSWORD_PAGE}/:link`, async c => {
    const link = await linkOf(house, c.req.param('link'))
    if (link) return c.html(passwordPage(link.email))
    const text =
      'It works once, and only for a while. Ask for a new one with “Forgot password?” in Plovin Arbenza.'
    return c.html(messagePage('This link can’t be used any more', text), 410)
  })

  const wishOf = (given: unknown) => {
    const wish = Wish.safeParse(given)
    const name = wish.success ? programs.clientName(wish.data.client_id) : null
    if (!wish.success || !name)
      throw new Refusal('validation_failed', 'This program’s request can’t be used.')
    return { wish: wish.data, name }
  }

  app.get('/account/allow', c => {
    try {
      return c.html(allowPage(wishOf(c.req.query()).name))
    } catch {
      return c.html(
        messagePage('This request can’t be used', 'Start again from the program that sent you here.'),
        400,
      )
    }
  })

  const api = new Hono<WithHolder>()

  api.use(async (c, next) => {
    // Browsers always say where a post comes from.
    if (c.req.method !== 'GET' && c.req.header('origin') !== origin) {
      throw new Refusal('forbidden', 'Only the account pages can ask this.')
    }
    await next()
  })

  api.post('/password', async c => {
    const { link, email, password } = await readBody(c, Chosen)
    attempts.succeeded(await useLink(house, link, { email: email ?? null, password }))
    return c.json({ data: {} })
  })

  api.post('/sign-in', async c => {
    const account = await signInWithPassword(house, attempts, await readBody(c, Credentials), false)
    if (typeof account === 'string') throw new Refusal('sign_in_refused', SIGN_IN_REFUSED[account])
    const { idToken } = await openSession(house, account, 'portal')
    const holder = await holderOf(house, `Bearer ${idToken}`, 'portal')
    return c.json({ data: { token: idToken, codeDue: !isComplete(holder) } })
  })

  api.post('/passkeys/question', c => c.json({ data: { challenge: challenges.hand(true) } }))

  api.post('/passkeys/sign-in', async c => {
    const given = await readBody(c, PasskeyAnswer)
    const stored = await house.db
      .selectFrom('passkeys')
      .innerJoin('users', 'users.id', 'passkeys.user_id')
      .select(['passkeys.public_key as publicKey', 'passkeys.uses'])
      .select(['users.id', 'users.email', 'users.display_name'])
      .where('passkeys.id', '=', given.id)
      .where('users.is_active', '=', 1)
      .executeTakeFirst()
    const uses = stored && passkeyUses(given, stored, question)
    if (stored === undefined || uses == null) {
      throw new Refusal('sign_in_refused', 'This passkey isn’t known here. Use another way to sign in.')
    }
    await house.db
      .updateTable('passkeys')
      .set({ uses, last_used_at: house.now().toISOString() })
      .where('id', '=', given.id)
      .execute()
    const { idToken, refreshToken } = await openSession(house, toAccount(stored), 'app', true)
    const user = { uid: stored.id, email: stored.email, stsTokenManager: { refreshToken } }
    return c.json({ data: { firebaseIdToken: idToken, firebaseUser: JSON.stringify(user) } })
  })

  api.use(async (c, next) => {
    const holder = await holderOf(house, c.req.header('authorization'), 'portal')
    if (!isComplete(holder) && !c.req.path.startsWith('/account/api/code')) throw signedOut()
    c.set('holder', holder)
    await next()
  })

  api.post('/code', async c => {
    await sendCode(house, c.get('holder'))
    return c.json({ data: {} })
  })

  api.post('/code/verify', async c => {
    const { code } = await readBody(c, z.object({ code: z.string().max(20) }))
    await verifyCode(house, attempts, c.get('holder'), code)
    return c.json({ data: {} })
  })

  const answerMe = async (c: Context<WithHolder>) => {
    const holder = await holderOf(house, c.req.header('authorization'), 'portal')
    const passkeys = await passkeysOf(house, holder)
    return c.json({
      data: {
        email: holder.email,
        displayName: holder.display_name,
        twoFactor: holder.two_factor === 1,
        byMail: house.letters.byMail,
        passkeys: passkeys.map(row => ({
          id: row.id,
          createdAt: row.created_at,
          lastUsedAt: row.last_used_at,
        })),
      },
    })
  }
  api.get('/me', answerMe)

  api.patch('/me', async c => {
    const holder = c.get('holder')
    const { displayName, twoFactor } = await readBody(c, Changes)
    if (twoFactor && !holder.two_factor_at)
      throw new Refusal('code_due', 'Enter a code from your mail first.')
    const changes = {
      ...(displayName !== undefined && { display_name: displayName }),
      ...(twoFactor !== undefined && { two_factor: twoFactor ? (1 as const) : (0 as const) }),
    }
    if (Object.keys(changes).length) {
      await house.db.updateTable('users').set(changes).where('id', '=', holder.id).execute()
    }
    if (twoFactor) {
      // Whoever is signed in stays so: from here on a code is asked for with every password.
      await house.db
        .updateTable('sessions')
        .set({ two_factor_at: house.now().toISOString() })
        .where('user_id', '=', holder.id)
        .where('two_factor_at', 'is', null)
        .execute()
    }
    return answerMe(c)
  })

  api.post('/allow', async c => {
    const { wish } = wishOf(await c.req.json())
    return c.json({ data: { address: programs.answer(wish, toAccount(c.get('holder'))) } })
  })

  api.post('/refuse', async c => {
    const { wish } = wishOf(await c.req.json())
    return c.json({ data: { address: programs.answer(wish, null) } })
  })

  api.post('/passkeys/challenge', async c => {
    const holder = c.get('holder')
    const passkeys = await passkeysOf(house, holder)
    return c.json({
      data: {
        challenge: challenges.hand(true),
        person: toAccount(holder),
        passkeys: passkeys.map(row => row.id),
      },
    })
  })

  api.post('/passkeys', async c => {
    const passkey = acceptPasskey(await readBody(c, NewPasskey), question)
    if (!passkey) throw new Refusal('passkey_refused', 'This passkey couldn’t be added. Try again.')
    await house.db
      .insertInto('passkeys')
      .values({
        id: passkey.id,
        user_id: c.get('holder').id,
        public_key: passkey.publicKey,
        uses: passkey.uses,
        created_at: house.now().toISOString(),
      })
      .execute()
    return answerMe(c)
  })

  api.delete('/passkeys/:id', async c => {
    await house.db
      .deleteFrom('passkeys')
      .where('id', '=', c.req.param('id'))
      .where('user_id', '=', c.get('holder').id)
      .execute()
    return c.json({ data: {} })
  })

  app.route('/account/api', api)
  return app
}

export function isCallback(address: string): boolean {
  const port = CALLBACK.exec(address)?.[1]
  return port !== undefined && Number(port) < 65_536
}

const passkeysOf = (house: House, holder: Holder) =>
  house.db
    .selectFrom('passkeys')
    .selectAll()
    .where('user_id', '=', holder.id)
    .orderBy('created_at')
    .orderBy('id')
    .execute()
