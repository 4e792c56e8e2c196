// What the account pages ask for: signing in to them, choosing a password, passkeys, and the person's own settings.

import { type Context, Hono } from 'hono'
import { z } from 'zod'
import { isAllowedAccountOrigin } from '../../../common/account-portal'
import { type House, newSecret, portalAddress } from '../../house'
import { answerFailures } from '../../http/answers'
import { readBody } from '../../http/body'
import { Refusal } from '../../http/refusal'
import { logForOperator, placeOf, sourceOf } from '../../http/source'
import { keepBriefly, takeKept } from '../../storage/passing'
import { type Holder, holderOf, isComplete, signedOut } from '../callers'
import { Email } from '../email'
import { useLink } from '../links'
import { PASSWORD_LENGTH } from '../passwords'
import { openSession } from '../sessions'
import { forgiveMisses, signInWithPassword, toAccount } from '../sign-in'
import { sendCode, verifyCode } from '../two-factor'
import { type Connections, Wish } from './connections'
import { acceptPasskey, NewPasskey, PasskeyAnswer, passkeyUses } from './passkeys'

const CHALLENGE = 'challenge'
const CHALLENGE_LASTS_MS = 5 * 60_000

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

export function portalApi(house: House, programs: Connections): Hono<WithHolder> {
  const api = new Hono<WithHolder>()
  answerFailures(api)
  const origin = portalAddress(house)
  const question = {
    origin,
    asked: async (challenge: string) => (await takeKept(house, CHALLENGE, challenge)) === true,
  }
  const newChallenge = async () => {
    const challenge = newSecret()
    await keepBriefly(house, CHALLENGE, challenge, true, CHALLENGE_LASTS_MS)
    return challenge
  }

  api.use(async (c, next) => {
    // Browsers always say where a post comes from.
    if (c.req.method !== 'GET' && c.req.header('origin') !== origin) {
      throw new Refusal('forbidden', 'Only the account pages can ask this.')
    }
    await next()
  })

  // Where the account page shows none, its owner wouldn't see one that somebody else has added.
  api.use('/passkeys/*', async (_, next) => {
    if (!isAllowedAccountOrigin(origin)) throw new Refusal('forbidden', 'This server takes no passkeys.')
    await next()
  })

  api.post('/password', async c => {
    const { link, email, password } = await readBody(c, Chosen)
    const account = await useLink(house, link, { email: email ?? null, password })
    await forgiveMisses(house, account.email)
    logForOperator(house, sourceOf(house, c), `New password: ${account.email}`)
    return c.json({ data: { isNew: account.isNew } })
  })

  api.post('/sign-in', async c => {
    const asker = { isApplication: false, ...placeOf(house, c) }
    const account = await signInWithPassword(house, await readBody(c, Credentials), asker)
    if (typeof account === 'string') throw new Refusal('sign_in_refused', SIGN_IN_REFUSED[account])
    const session = await openSession(house, account, 'portal')
    if (!session) throw new Refusal('sign_in_refused', SIGN_IN_REFUSED.INVALID_LOGIN_CREDENTIALS)
    const holder = await holderOf(house, `Bearer ${session.idToken}`, 'portal')
    return c.json({ data: { token: session.idToken, codeDue: !isComplete(holder) } })
  })

  api.post('/passkeys/question', async c => c.json({ data: { challenge: await newChallenge() } }))

  api.post('/passkeys/sign-in', async c => {
    const given = await readBody(c, PasskeyAnswer)
    const stored = await house.db
      .selectFrom('passkeys')
      .innerJoin('users', 'users.id', 'passkeys.user_id')
      .select(['passkeys.public_key as publicKey', 'passkeys.uses'])
      .select(['users.id', 'users.email', 'users.display_name', 'users.password_number'])
      .where('passkeys.id', '=', given.id)
      .where('users.is_active', '=', 1)
      .executeTakeFirst()
    const uses = stored && (await passkeyUses(given, stored, question))
    const session = stored && uses != null && (await openSession(house, toAccount(stored), 'app', true))
    const said = session ? 'Signed in with a passkey' : 'Sign-in refused (passkey)'
    logForOperator(house, sourceOf(house, c), `${said}: ${stored?.email ?? 'nobody known'}`)
    if (!stored || uses == null || !session) {
      throw new Refusal('sign_in_refused', 'This passkey isn’t known here. Use another way to sign in.')
    }
    await house.db
      .updateTable('passkeys')
      .set({ uses, last_used_at: house.now().toISOString() })
      .where('id', '=', given.id)
      .execute()
    const { idToken, refreshToken } = session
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
    await verifyCode(house, c.get('holder'), code, sourceOf(house, c))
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
    if (twoFactor && !holder.two_factor_at) {
      throw new Refusal('code_due', 'Enter a code from your mail first.')
    }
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
    const address = await programs.answer(await readBody(c, Wish), toAccount(c.get('holder')))
    return c.json({ data: { address } })
  })

  api.post('/refuse', async c => {
    return c.json({ data: { address: await programs.answer(await readBody(c, Wish), null) } })
  })

  api.post('/passkeys/challenge', async c => {
    const holder = c.get('holder')
    const passkeys = await passkeysOf(house, holder)
    return c.json({
      data: {
        challenge: await newChallenge(),
        person: toAccount(holder),
        passkeys: passkeys.map(row => row.id),
      },
    })
  })

  api.post('/passkeys', async c => {
    const passkey = await acceptPasskey(await readBody(c, NewPasskey), question)
    if (!passkey) throw new Refusal('passkey_refused', 'This passkey couldn’t be added. Try again.')
    const { id: user_id, password_number } = c.get('holder')
    await house.db.transaction().execute(async tx => {
      // A browser may take minutes to send this. A new password comes before it, and refuses it, or after, and removes it.
      const held = await tx
        .updateTable('users')
        .set({ password_number })
        .where('id', '=', user_id)
        .where('password_number', '=', password_number)
        .executeTakeFirst()
      if (!held.numUpdatedRows) throw signedOut()
      await tx
        .insertInto('passkeys')
        .values({
          id: passkey.id,
          user_id,
          public_key: passkey.publicKey,
          uses: passkey.uses,
          created_at: house.now().toISOString(),
        })
        .execute()
    })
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

  return api
}

const passkeysOf = (house: House, holder: Holder) =>
  house.db
    .selectFrom('passkeys')
    .selectAll()
    .where('user_id', '=', holder.id)
    .orderBy('created_at')
    .orderBy('id')
    .execute()
