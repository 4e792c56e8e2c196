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
import { type Holder, holderOf, isFullySignedIn, signedOut } from '../callers'
import { Email } from '../email'
import { useLink } from '../links'
import { PASSWORD_LENGTH } from '../passwords'
import { openSession } from '../sessions'
import { forgiveMisses, signInWithPassword, toAccount } from '../sign-in'
import { sendCode, verifyCode } from '../two-factor'
import { type Connections, ConnectRequest } from './connections'
import { acceptPasskey, NewPasskey, type NewStoredPasskey, PasskeyAnswer, passkeyUses } from './passkeys'

/** Where the challenges are kept that browsers have to sign with a passkey. */
const CHALLENGES = 'challenge'
const CHALLENGE_LASTS_MS = 5 * 60_000

interface WithHolder {
  Variables: { holder: Holder }
}

const ChosenPassword = z.object({
  link: z.string().max(100),
  email: Email.nullish(),
  password: z
    .string()
    .min(PASSWORD_LENGTH.min, `Use at least ${PASSWORD_LENGTH.min} characters.`)
    .max(PASSWORD_LENGTH.max, 'This password is too long.'),
})
const Credentials = z.object({ email: z.string(), password: z.string() })
const AccountChanges = z.object({
  displayName: z.string().trim().min(1, 'Enter your name.').max(100).optional(),
  twoFactor: z.boolean().optional(),
})
type AccountChanges = z.infer<typeof AccountChanges>

/** What people read on these pages when they can't sign in. */
const SIGN_IN_REFUSED = {
  INVALID_EMAIL: 'Enter a valid email and password.',
  MISSING_PASSWORD: 'Enter a valid email and password.',
  INVALID_LOGIN_CREDENTIALS: 'Invalid email or password.',
  TOO_MANY_ATTEMPTS_TRY_LATER: 'Too many attempts. Try again in a few minutes.',
  USER_DISABLED: 'This account is deactivated.',
}

/** Checks a challenge that a browser has signed: it was given out here, and isn't taken a second time. */
const challengeCheck = (house: House) => ({
  origin: portalAddress(house),
  takeChallenge: async (challenge: string) => (await takeKept(house, CHALLENGES, challenge)) === true,
})

async function newChallenge(house: House): Promise<string> {
  const challenge = newSecret()
  // The challenge is the name under which the value is kept. `challengeCheck` only looks whether there is one.
  await keepBriefly(house, CHALLENGES, challenge, true, CHALLENGE_LASTS_MS)
  return challenge
}

export function portalApi(house: House, programs: Connections): Hono<WithHolder> {
  const api = new Hono<WithHolder>()
  answerFailures(api)
  const origin = portalAddress(house)

  api.use(async (c, next) => {
    // Browsers always say which page a POST comes from.
    if (c.req.method !== 'GET' && c.req.header('origin') !== origin) {
      throw new Refusal('forbidden', 'Only the account pages can ask this.')
    }
    await next()
  })

  // Where the account page shows no passkeys, its owner wouldn't see one that somebody else has added.
  api.use('/passkeys/*', async (_, next) => {
    if (!isAllowedAccountOrigin(origin)) throw new Refusal('forbidden', 'This server takes no passkeys.')
    await next()
  })

  api.post('/password', async c => {
    const { link, email, password } = await readBody(c, ChosenPassword)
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
    return c.json({ data: { token: session.idToken, codeDue: !isFullySignedIn(holder) } })
  })

  api.post('/passkeys/question', async c => c.json({ data: { challenge: await newChallenge(house) } }))

  api.post('/passkeys/sign-in', async c => {
    const signIn = await signInWithPasskey(house, await readBody(c, PasskeyAnswer), sourceOf(house, c))
    return c.json({ data: signIn })
  })

  // All routes below are for somebody who is signed in on these pages. Until they have given the code from their
  // mail, they can only do that.
  api.use(async (c, next) => {
    const holder = await holderOf(house, c.req.header('authorization'), 'portal')
    if (!isFullySignedIn(holder) && !c.req.path.startsWith('/account/api/code')) throw signedOut()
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

  const answerAccount = async (c: Context<WithHolder>) =>
    c.json({ data: await accountForPage(house, c.req.header('authorization')) })

  api.get('/me', answerAccount)

  api.patch('/me', async c => {
    await changeAccount(house, c.get('holder'), await readBody(c, AccountChanges))
    return answerAccount(c)
  })

  api.post('/allow', async c => {
    const request = await readBody(c, ConnectRequest)
    return c.json({ data: { address: await programs.answer(request, toAccount(c.get('holder'))) } })
  })

  api.post('/refuse', async c => {
    const request = await readBody(c, ConnectRequest)
    return c.json({ data: { address: await programs.answer(request, null) } })
  })

  api.post('/passkeys/challenge', async c => {
    const holder = c.get('holder')
    const passkeys = await passkeysOf(house, holder)
    return c.json({
      data: {
        challenge: await newChallenge(house),
        person: toAccount(holder),
        passkeys: passkeys.map(row => row.id),
      },
    })
  })

  api.post('/passkeys', async c => {
    const passkey = await acceptPasskey(await readBody(c, NewPasskey), challengeCheck(house))
    if (!passkey) throw new Refusal('passkey_refused', 'This passkey couldn’t be added. Try again.')
    await storePasskey(house, c.get('holder'), passkey)
    return answerAccount(c)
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

/** Signs somebody in to the application, and answers what the page hands over to it. */
async function signInWithPasskey(house: House, passkeyAnswer: PasskeyAnswer, source: string) {
  const stored = await house.db
    .selectFrom('passkeys')
    .innerJoin('users', 'users.id', 'passkeys.user_id')
    .select(['passkeys.public_key as publicKey', 'passkeys.uses'])
    .select(['users.id', 'users.email', 'users.display_name', 'users.password_number'])
    .where('passkeys.id', '=', passkeyAnswer.id)
    .where('users.is_active', '=', 1)
    .executeTakeFirst()
  /** How often the passkey has signed by now. Null: it isn't known here, or hasn't signed as it must. */
  const uses = stored ? await passkeyUses(passkeyAnswer, stored, challengeCheck(house)) : null
  const session =
    stored && uses !== null
      ? await openSession(house, toAccount(stored), 'app', { hasSecondFactor: true })
      : null

  const event = session ? 'Signed in with a passkey' : 'Sign-in refused (passkey)'
  logForOperator(house, source, `${event}: ${stored?.email ?? 'nobody known'}`)
  if (!stored || uses === null || !session) {
    throw new Refusal('sign_in_refused', 'This passkey isn’t known here. Use another way to sign in.')
  }

  await house.db
    .updateTable('passkeys')
    .set({ uses, last_used_at: house.now().toISOString() })
    .where('id', '=', passkeyAnswer.id)
    .execute()
  const { idToken, refreshToken } = session
  const user = { uid: stored.id, email: stored.email, stsTokenManager: { refreshToken } }
  return { firebaseIdToken: idToken, firebaseUser: JSON.stringify(user) }
}

/** What the account page shows. It is read anew, so that it has what the request has just changed. */
async function accountForPage(house: House, authorization: string | undefined) {
  const holder = await holderOf(house, authorization, 'portal')
  const passkeys = await passkeysOf(house, holder)
  return {
    email: holder.email,
    displayName: holder.display_name,
    twoFactor: holder.two_factor === 1,
    byMail: house.letters.byMail,
    passkeys: passkeys.map(row => ({
      id: row.id,
      createdAt: row.created_at,
      lastUsedAt: row.last_used_at,
    })),
  }
}

async function changeAccount(
  house: House,
  holder: Holder,
  { displayName, twoFactor }: AccountChanges,
): Promise<void> {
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
    // Sessions that are open already go on without a code: it is asked for with the next passwords.
    await house.db
      .updateTable('sessions')
      .set({ two_factor_at: house.now().toISOString() })
      .where('user_id', '=', holder.id)
      .where('two_factor_at', 'is', null)
      .execute()
  }
}

/** Stores a new passkey, unless its owner has got a new password since they signed in on these pages. */
async function storePasskey(house: House, holder: Holder, passkey: NewStoredPasskey): Promise<void> {
  await house.db.transaction().execute(async tx => {
    // A browser may take minutes to send this. Locking the person's row makes a new password come either before it,
    // and refuse it, or after it, and remove it.
    const person = await tx
      .updateTable('users')
      .set({ password_number: holder.password_number })
      .where('id', '=', holder.id)
      .where('password_number', '=', holder.password_number)
      .executeTakeFirst()
    if (!person.numUpdatedRows) throw signedOut()

    await tx
      .insertInto('passkeys')
      .values({
        id: passkey.id,
        user_id: holder.id,
        public_key: passkey.publicKey,
        uses: passkey.uses,
        created_at: house.now().toISOString(),
      })
      .execute()
  })
}

const passkeysOf = (house: House, holder: Holder) =>
  house.db
    .selectFrom('passkeys')
    .selectAll()
    .where('user_id', '=', holder.id)
    .orderBy('created_at')
    .orderBy('id')
    .execute()
