/*
 * Opens several ways into one account with its old password: a session, a sign-in that isn't
 * finished, a passkey, a program's code and a gateway key. A link then sets a new password, and
 * the checks expect all of these to have ended. They must exist before `useLink` runs, or the
 * checks would prove nothing.
 */
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { holderOfKey, keysOf } from './gateway-keys'
import { addAccount, makeLink, useLink } from './links'
import { hashPassword } from './passwords'
import { connections } from './portal/connections'
import { openSession, renewSession } from './sessions'
import { signInWithPassword } from './sign-in'

const EMAIL = 'ines@example.com'

test('a new password ends whatever the old one let in, also what was under way', async () => {
  const { house } = await testHouse({ embedded: false })
  const { id } = await addAccount(house.db, EMAIL, await hashPassword('the old one', 2), house.now())
  const signIn = async (password: string) => {
    const account = await signInWithPassword(
      house,
      { email: EMAIL, password },
      { isApplication: false, source: '' },
    )
    if (typeof account === 'string') throw new Error(account)
    return account
  }
  const session = await openSession(house, await signIn('the old one'), 'app')
  // The old password has been accepted here, but no session opened yet. `useLink` raises the
  // password number from 0 to 1, and `openSession` must then refuse this account.
  const underWay = await signIn('the old one')
  const keys = async () => {
    const person = house.db.selectFrom('users').select(['id', 'password_number']).where('id', '=', id)
    return keysOf(house, await person.executeTakeFirstOrThrow())
  }
  const before = await keys()
  // At password number 0 both keys are the same. Later only `gatewayToken` changes, so the old
  // `token` stops opening the gateway but still opens the vault.
  expect(before.gatewayToken).toBe(before.token)
  const passkey = { id: 'AQID', user_id: id, public_key: '', uses: 0, created_at: house.now().toISOString() }
  await house.db.insertInto('passkeys').values(passkey).execute()

  const programs = connections(house)
  const post = async (path: string, body: string | URLSearchParams) =>
    (await programs.app.request(path, { method: 'POST', body })).json()
  const redirect_uri = 'http://127.0.0.1:4000/callback'
  const { client_id } = await post('/oauth/register', JSON.stringify({ redirect_uris: [redirect_uri] }))
  // PKCE allows no verifier shorter than 43 characters.
  const verifier = 'v'.repeat(43)
  const agreed = await programs.answer(
    {
      response_type: 'code',
      client_id,
      redirect_uri,
      code_challenge: Buffer.from(await crypto.subtle.digest('SHA-256', Buffer.from(verifier))).toString(
        'base64url',
      ),
      code_challenge_method: 'S256',
    },
    underWay,
  )

  // `useLink` takes the bare secret, which is the last part of the address.
  const link = (await makeLink(house, EMAIL, 60_000)).split('/').pop() ?? ''
  await useLink(house, link, { email: null, password: 'the new one' })

  // Soft checks run on after a failure, so one run shows which ways in stayed open.
  expect.soft(await renewSession(house, session?.refreshToken ?? '', 'app')).toBeNull()
  expect.soft(await openSession(house, underWay, 'app')).toBeNull()
  expect.soft(await house.db.selectFrom('passkeys').select('id').execute()).toEqual([])
  const exchange = {
    grant_type: 'authorization_code',
    code: new URL(agreed).searchParams.get('code') ?? '',
    client_id,
    redirect_uri,
    code_verifier: verifier,
  }
  expect.soft(await post('/oauth/token', new URLSearchParams(exchange))).toEqual({ error: 'invalid_grant' })
  expect.soft(await holderOfKey(house, before.token)).toBeNull()

  expect(await openSession(house, await signIn('the new one'), 'app')).not.toBeNull()
  const after = await keys()
  expect(await holderOfKey(house, after.gatewayToken)).toEqual({ isMember: false })
  // The person's vault still opens.
  expect(after.token).toBe(before.token)
})
