// The accounts service: what the application asks around its sign-in, such as who is signed in, codes by mail, and keys. Its
// routes and fields have the names by which the application knows them.

import { Hono } from 'hono'
import { z } from 'zod'
import { isAllowedAccountOrigin } from '../../common/account-portal'
import type { Installation } from '../../common/installation'
import { PERMISSIONS } from '../../common/roles'
import { type House, portalAddress } from '../house'
import { answerFailures } from '../http/answers'
import { readBody } from '../http/body'
import { Refusal } from '../http/refusal'
import { sourceOf } from '../http/source'
import { type Holder, holderOf, isFullySignedIn, workspaceOf } from './callers'
import { readEmail } from './email'
import { keysOf, teamKeyOf } from './gateway-keys'
import { hasAnyWorkspace } from './sign-in'
import { sendCode, verifyCode } from './two-factor'

interface WithHolder {
  Variables: { holder: Holder }
}

export function accountsApp(house: House): Hono<WithHolder> {
  const app = new Hono<WithHolder>()
  answerFailures(app)

  app.get('/config/firebase', c => c.json({ data: { apiKey: house.keys.api } }))

  app.get('/config/installation', async c => {
    const data: Installation = {
      isNew: house.embedded && !(await hasAnyWorkspace(house.db)),
      signInWays: isAllowedAccountOrigin(portalAddress(house)) ? ['passkey'] : [],
    }
    return c.json({ data })
  })

  app.post('/auth/sso/discover', async c => {
    await readEmail(c)
    throw new Refusal('sso_not_configured', 'This server has no company sign-in.')
  })

  app.all('/support/tunnel', () => {
    throw new Refusal('not_found', 'The Plovin server doesn’t offer remote support yet.')
  })

  app.use('/auth/*', async (c, next) => {
    c.set('holder', await holderOf(house, c.req.header('authorization'), 'app'))
    if (!c.get('holder').is_active) throw new Refusal('account_disabled', 'This account is deactivated.')
    await next()
  })

  // Clients send this with every sign-in. The account exists by then, so there is nothing to do.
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
    await verifyCode(house, c.get('holder'), code, sourceOf(house, c))
    return c.json({ data: {} })
  })

  app.use('/auth/litellm-token', async (c, next) => {
    if (!isFullySignedIn(c.get('holder'))) {
      throw new Refusal('two_factor_required', 'Enter the code from your mail first.')
    }
    await next()
  })

  app.get('/auth/litellm-token', async c => {
    const holder = c.get('holder')
    const keys = await keysOf(house, holder)
    // The person has no workspace, or was removed from it after this session had begun: then somebody else may have the
    // session by now. It only gets the key of their vault, which the gateway refuses once they are back.
    if (!(await workspaceOf(house.db, holder))) keys.gatewayToken = keys.token
    if (house.embedded) return c.json({ data: keys })
    return c.json({ data: { ...keys, teamToken: await teamKeyOf(house, holder) } })
  })

  // Makes a new secret for the keys. Everybody's keys change by it, so only those who look after the secrets may ask.
  app.post('/auth/litellm-token', async c => {
    const holder = c.get('holder')
    if (!(await workspaceOf(house.db, holder, PERMISSIONS.canManageSecrets))) {
      throw new Refusal('forbidden', 'Only admins can do this.')
    }
    await house.gatewaySecret.beginAnew()
    return c.json({ data: await keysOf(house, holder) })
  })

  return app
}

/** The account as clients get it. */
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
