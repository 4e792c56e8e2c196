/*
 * Follows members of a workspace from the invite to joining, removal and return, by sending
 * requests as several people. Each test starts from `home()`, a workspace with Ines as its admin,
 * and `member` adds others and gives back a function that asks as that person. The steps build on
 * each other: moving the clock, swapping the mail function or removing somebody changes what later
 * requests are answered. The last test holds an old and a new session of one person side by side.
 */
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { bearer } from '../for-tests/server'
import { newId } from '../house'
import { accountsApp } from './accounts-app'
import { holderOfKey, keysOf } from './gateway-keys'
import { openSession } from './sessions'
import { toAccount } from './sign-in'
import { signToken } from './tokens'

const DAY_MS = 24 * 60 * 60_000

async function home() {
  const house = await testHouse({ embedded: false })
  const workspaceId = await house.workspace('Home')
  const admin = await house.member(workspaceId, 'admin', 'Ines')
  return { ...house, workspaceId, admin }
}

test('an invite is for the address, however it is written, and lasts seven days', async () => {
  const { house, clock, letters, workspaceId, admin, member, workspace } = await home()
  // Somebody who has an account here, but no workspace of their own to open.
  const bob = await member(await workspace('Elsewhere'), 'admin', 'bob')
  const { email } = (await bob('GET', '/me')).data.user
  // Without `joined_at`, Bob's place in Elsewhere no longer counts as joined, so `/me` finds no
  // workspace for him.
  await house.db.updateTable('members').set({ joined_at: null }).where('email', '=', email).execute()
  const askMe = () => bob('GET', '/me', undefined, { 'x-workspace-id': '' })
  expect(await askMe()).toMatchObject({ status: 403, error: { code: 'workspace_invitation_required' } })

  // The address has spaces around it and stands in capitals. The answer must give it as Bob's
  // account has it, or the invite wouldn't find him.
  const invite = { email: ` ${email.toUpperCase()} `, role: 'reviewer' }
  const invited = await admin('POST', '/workspace/members', invite)
  expect(invited).toMatchObject({ status: 201, data: { email, role: 'reviewer', joinedAt: null } })
  expect(invited.data.inviteEmailedAt).toBe(clock.now.toISOString())
  // The address has an account already, so the letter brings no password link.
  expect(letters()).toMatchObject([{ to: email, text: expect.not.stringContaining('/account/password/') }])
  // While the first invite is open, a second one to the same address is refused. Only `resend`
  // renews it.
  expect((await admin('POST', '/workspace/members', invite)).error?.code).toBe('conflict')

  // This lands exactly on the end of the seven days, when the invite must already be over.
  clock.now = new Date(clock.now.getTime() + 7 * DAY_MS)
  // The members' tokens have expired by now; each request signs a new one.
  expect((await askMe()).error?.code).toBe('workspace_invitation_required')
  // Resending opens the expired invite again under the same member id, and Bob's next `/me`
  // accepts it.
  expect((await admin('POST', `/workspace/members/${invited.data.id}/resend`)).status).toBe(200)
  expect((await askMe()).data).toMatchObject({
    workspace: { id: workspaceId, name: 'Home' },
    membership: { id: invited.data.id, role: 'reviewer' },
    permissions: { canComment: true, canManageMembers: false, canApproveDocuments: false },
  })

  const asReviewer = { 'x-workspace-id': workspaceId }
  expect((await bob('POST', '/workspace/members', invite, asReviewer)).error?.code).toBe('forbidden')
  expect((await bob('PATCH', '/workspace', { name: 'Mine' }, asReviewer)).error?.code).toBe('forbidden')
  // One member to a page, so the second has to come by the cursor.
  const members = await bob('GET', '/workspace/members?limit=1', undefined, asReviewer)
  const rest = await bob(
    'GET',
    `/workspace/members?cursor=${members.meta?.page?.nextCursor}`,
    undefined,
    asReviewer,
  )
  // By character code "Ines" would stand before "bob", and she was there first, so neither of
  // those orders passes.
  expect([...members.data, ...rest.data].map(each => each.displayName)).toEqual(['bob', 'Ines'])
})

test('an invite that no mail brings is passed on by whoever may invite, until it is used', async () => {
  const { house, workspaceId, admin, member } = await home()
  const send = house.letters.send
  // The invite must be made even though its letter fails, since the admin can then fetch the text
  // and pass it on.
  house.letters.send = () => Promise.reject(new Error('no mail today'))
  const invited = await admin('POST', '/workspace/members', { email: 'ana@example.com', role: 'reviewer' })
  const path = `/workspace/members/${invited.data.id}`
  const { text } = (await admin('POST', `${path}/letter`)).data
  expect(text).toMatch(/\/account\/password\/[\w-]+\n\nThen sign in as ana@example\.com/)
  // The letter also says what connects an application that has worked alone so far.
  expect(text).toMatch(/\/docs\/#connect\n/)
  // The link opens an account: no table has its secret.
  const secret = /password\/([\w-]+)/.exec(text)![1]!
  // `makeLink` stores only the secret's hash. The letter's text, which has the secret itself,
  // mustn't stay behind in this table either.
  expect(JSON.stringify(await house.db.selectFrom('answers').selectAll().execute())).not.toContain(secret)
  const reviewer = await member(workspaceId, 'reviewer', 'Rui')
  expect((await reviewer('POST', `${path}/letter`)).error?.code).toBe('forbidden')

  house.letters.send = send
  // Once the mail has taken the letter, its text is no longer given out, not even to an admin.
  await admin('POST', `${path}/resend`)
  expect((await admin('POST', `${path}/letter`)).error?.message).toBe('This invite has gone out by e-mail.')
})

test('a workspace keeps an admin, and a removed member comes back as who they were', async () => {
  const { house, clock, workspaceId, workspace, admin, member } = await home()
  const accounts = accountsApp(house)
  const people = await Promise.all(
    [admin, await member(workspaceId, 'admin', 'Otto')].map(async ask => {
      const { user, membership } = (await ask('GET', '/me')).data
      return { ask, email: user.email, path: `/workspace/members/${membership.id}` }
    }),
  )
  const [ines, otto] = people as [(typeof people)[0], (typeof people)[0]]

  // Each removes the other at once: one of them stays.
  const removed = await Promise.all([ines.ask('DELETE', otto.path), otto.ask('DELETE', ines.path)])
  // Without an order between the two requests both could succeed, and the workspace would have no
  // admin.
  expect(removed.filter(answer => answer.status === 204)).toHaveLength(1)
  // Either may win. The first answer is to Ines's request, so a 204 there means that she stayed
  // and Otto left.
  const [stayed, left] = removed[0]?.status === 204 ? [ines, otto] : [otto, ines]
  // The last admin can neither leave nor become a reviewer.
  for (const answer of [
    await stayed.ask('DELETE', stayed.path),
    await stayed.ask('PATCH', stayed.path, { role: 'reviewer' }),
  ]) {
    expect(answer).toMatchObject({ status: 403, error: { code: 'forbidden' } })
  }
  expect(await left.ask('GET', '/secrets')).toMatchObject({
    status: 403,
    error: { code: 'workspace_access_denied', data: { reason: 'not_a_member' } },
  })
  expect((await stayed.ask('GET', '/workspace/members')).data).toHaveLength(1)

  // Who asks for a workspace of their own holds up nobody.
  expect(
    (await left.ask('POST', '/workspace', { name: 'Mine' }, { 'x-workspace-id': '' })).error,
  ).toMatchObject({
    code: 'workspace_invitation_required',
    data: { removedFrom: 'Home' },
  })

  // The computer from before may be somebody else's by now: only a new sign-in brings them back.
  clock.now = new Date(clock.now.getTime() + 1000)
  await stayed.ask('POST', '/workspace/members', { email: left.email, role: 'admin' })
  const account = await house.db
    .selectFrom('users')
    .selectAll()
    .where('email', '=', left.email)
    .executeTakeFirstOrThrow()
  // `addAccount` starts at password number 0, so this gives the keys as they were before the
  // number could change.
  const before = await keysOf(house, { ...account, password_number: 0 })
  // The removed person's session still has its row, so a missing row can't be what keeps them out.
  const stolen = await house.db
    .selectFrom('sessions')
    .selectAll()
    .where('user_id', '=', account.id)
    .executeTakeFirstOrThrow()
  const elsewhere = await workspace('Elsewhere')
  // Runs before and after the new sign-in, with the old session both times: the person's return
  // mustn't open it again.
  const isOut = async () => {
    const asked = await left.ask('GET', '/me', undefined, { 'x-workspace-id': '' })
    expect(asked.error).toEqual({ code: 'unauthorized', message: expect.stringContaining('“Home”') })
    expect((await left.ask('GET', '/secrets')).error?.code).toBe('workspace_access_denied')
    expect((await left.ask('GET', '/workspaces')).data).toEqual([])
    // Asks for keys with a token signed for the old session. It still gets the person's own vault
    // key, but no team key.
    const keys = await accounts.request('/auth/litellm-token', {
      headers: bearer(await signToken(house, toAccount(account), stolen.id)),
    })
    const { token, gatewayToken, teamToken } = (await keys.json()).data
    expect([token, teamToken]).toEqual([before.token, null])
    // Passes when the key has no holder as well as when its holder is no member.
    expect((await holderOfKey(house, gatewayToken))?.isMember).not.toBe(true)
  }
  await isOut()
  // `account` was read after the removal, so its password number is current and `openSession`
  // accepts it.
  const session = await openSession(house, toAccount(account), 'app')
  const auth = bearer(session?.idToken ?? '')
  // The headers given here replace the old session's, and this first `/me` takes up the new
  // invite.
  const back = (await left.ask('GET', '/me', undefined, auth)).data
  // Comments and approvals name the member by this id.
  expect(left.path).toBe(`/workspace/members/${back.membership.id}`)
  await isOut()
  // The gateway key from before stays dead, even though its person is a member again.
  expect(await holderOfKey(house, before.gatewayToken)).toBeNull()
  expect((await left.ask('GET', '/secrets', undefined, auth)).status).toBe(200)

  // What else they belong to stays open at the old one.
  await house.db
    .insertInto('members')
    .values({
      id: newId('mbr'),
      workspace_id: elsewhere,
      user_id: account.id,
      email: left.email,
      role: 'reviewer',
      joined_at: clock.now.toISOString(),
    })
    .execute()
  // The lists must have the same length, so Home, which the person has joined again, is still
  // hidden from the old session.
  expect((await left.ask('GET', '/workspaces', undefined)).data).toMatchObject([{ id: elsewhere }])
})
