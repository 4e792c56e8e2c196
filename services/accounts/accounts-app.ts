// The accounts service: who is signed in, the codes and keys that belong to them, and the way back in after a
// forgotten password.

import { type Context, Hono } from 'hono'
import { z } from 'zod'
import type { House } from '../house'
import { answerFailures } from '../http/answers'
import { readBody } from '../http/body'
import { Refusal } from '../http/refusal'
import type { Attempts } from './attempts'
import { type Holder, holderOf, isComplete } from './callers'
import { Email } from './email'
import { gatewayKeyOf } from './gateway-keys'
import { isInvited, makeLink } from './links'
import { accountOf } from './sign-in'
import { sendCode, verifyCode } from './two-factor'

const RESET_LASTS_MS = 30 * 60_000
const RESET_AGAIN_MS = 60_000

interface WithHolder {
  Variables: { holder: Holder }
}

export function accountsApp(house: House, attempts: Attempts): Hono<WithHolder> {
  const app = new Hono<WithHolder>()
  answerFailures(app)

  app.get('/config/firebase', c => c.json({ data: { apiKey: house.keys.api } }))

  app.post('/auth/sso/discover', async c => {
    await givenEmail(c)
    throw new Refusal('sso_not_configured', 'This server has no company sign-in.')
  })

  const resets = new Map<string, number>()
  app.post('/auth/forgot-password', async c => {
    const email = await givenEmail(c)
    const now = house.now().getTime()
    for (const [address, at] of resets) if (at + RESET_AGAIN_MS <= now) resets.delete(address)
    // Embedded, each one opens the browser, whoever it is for.
    const turn = house.embedded ? '' : email
    if (resets.has(turn)) throw new Refusal('rate_limited', 'Wait a minute before you ask for another link.')
    resets.set(turn, now)
    // Not waited for: neither the answer nor its time tells whether there is an account.
    house.inBackground(sendReset(house, email))
    return c.json({ data: {} })
  })

  app.all('/support/tunnel', () => {
    throw new Refusal('not_found', 'The Plovin server doesn’t offer remote support yet.')
  })

  app.use('/auth/*', async (c, next) => {
    c.set('holder', await holderOf(house, c.req.header('authorization'), 'app'))
    if (!c.get('holder').is_active) throw new Refusal('account_disabled', 'This account is deactivated.')
    await next()
  })

  // Sent with every sign-in. The account is there already: nothing is made here.
  app.post('/auth/register', c => c.json({ data: {} }))

  app.get('/auth/me', c => c.json({ data: profile(c.get('holder')) }))

  app.post('/auth/logout', async c => {
    await house.db.deleteFrom('sessions').where('id', '=', c.get('holder').session_id).execute()
    return c.json({ data: {} })
  })

  app.on('POST', ['/auth/2fa/challenge', '/auth/2fa/resend'], async c => {
    await sendCode(house, c.get('holder'))
    return c.json({ data: {} })
  })

  app.post('/auth/2fa/verify', async c => {
    const { code } = await readBody(c, z.object({ code: z.string().max(20) }))
    await verifyCode(house, attempts, c.get('holder'), code)
    return c.json({ data: {} })
  })

  app.get('/auth/litellm-token', async c => {
    const holder = c.get('holder')
    if (!isComplete(holder)) throw new Refusal('two_factor_required', 'Enter the code from your mail first.')
    return c.json({ data: { token: await gatewayKeyOf(house, holder.id) } })
  })

  return app
}

async function givenEmail(c: Context): Promise<string> {
  const body = await c.req.json().catch(() => null)
  const email = Email.safeParse(body?.email)
  if (!email.success) throw new Refusal('invalid_email', 'Enter a valid email.')
  return email.data
}

async function sendReset(house: House, email: string): Promise<void> {
  const account = await accountOf(house.db, email)
  if (account ? !account.is_active : !(await isInvited(house.db, email, house.now()))) return
  const link = await makeLink(house, email, RESET_LASTS_MS)
  await house.letters.send({
    to: email,
    subject: 'Choose a new password for Plovin Arbenza',
    text: `Open this link to choose a new password. It works once, for 30 minutes:\n\n${link}\n\nIf you didn’t ask for it, do nothing: your password stays as it is.`,
    link,
  })
}

const profile = (holder: Holder) => ({
  _id: holder.id,
  firebaseUid: holder.id,
  email: holder.email,
  displayName: holder.display_name,
  role: 'user',
  locale: null,
  isActive: holder.is_active === 1,
  twoFactorEnabled: holder.two_factor === 1,
  twoFactorVerifiedAt: holder.two_factor_at,
  createdAt: holder.created_at,
  lastLoginAt: holder.last_login_at,
  accountType: 'standard',
})
