// Who belongs to the workspace, who is invited, and what role they have.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { may, permissionsOf, ROLES } from '../../common/roles'
import type { WorkspaceMember, WorkspaceRole } from '../../main/session/account-records'
import { DOCS_PATH } from '../addresses'
import { type House, newId } from '../house'
import { answer, answerPage } from '../http/answers'
import { queryNumber, readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { endDrivesOf } from '../pipeline/drives'
import { lockRow } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import { Email } from './email'
import { makeLink, nameFrom } from './links'
import { accountOf } from './sign-in'
import type { AccountTables } from './tables'

const INVITE_LASTS_MS = 7 * 24 * 60 * 60_000

const Invite = z.object({ email: Email, role: z.enum(ROLES) })
type Invite = z.infer<typeof Invite>
const NewRole = Invite.pick({ role: true })

export function memberRoutes(app: App, house: House): void {
  app.get('/workspace/roles', c =>
    answer(
      c,
      ROLES.map((role): WorkspaceRole => ({ role, permissions: permissionsOf(role) })),
    ),
  )

  // Every member may read this list: approvals and runs name people by their member id alone.
  app.get('/workspace/members', async c => {
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    const rows = await selectMembers(house.db, c.get('caller').workspaceId)
      .where('members.email', '>', c.req.query('cursor') ?? '')
      .orderBy('members.email')
      .limit(limit + 1)
      .execute()
    return answerPage(c, rows, limit, 'email', memberRecord)
  })

  app.post('/workspace/members', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const id = await storeInvite(house, caller, await readBody(c, Invite))
    await sendInvite(house, caller, id)
    return answer(c, memberRecord(await memberById(house.db, caller, id)), 201)
  })

  app.post('/workspace/members/:id/resend', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const { id, joined_at } = await memberById(house.db, caller, c.req.param('id'))
    if (joined_at) throw new Refusal('conflict', 'This person has joined already.')

    const now = house.now()
    await house.db
      .updateTable('members')
      .set({ invited_at: now.toISOString(), invite_expires_at: inviteExpiry(now), invite_mailed_at: null })
      .where('id', '=', id)
      .where('joined_at', 'is', null)
      .execute()
    await sendInvite(house, caller, id)
    return answer(c, memberRecord(await memberById(house.db, caller, id)))
  })

  // Where no mail goes out, whoever has invited somebody passes the letter on. It may hold a link that works once:
  // that is why this is a POST, whose answers nobody keeps.
  app.post('/workspace/members/:id/letter', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const member = await memberById(house.db, caller, c.req.param('id'))
    if (member.joined_at) throw new Refusal('conflict', 'This person has joined already.')
    if (member.invite_mailed_at) throw new Refusal('conflict', 'This invite has gone out by e-mail.')
    if ((member.invite_expires_at ?? '') < house.now().toISOString()) {
      throw new Refusal('conflict', 'This invite has expired. Send it again first.')
    }
    return answer(c, { text: await inviteLetter(house, caller, member.email) })
  })

  app.patch('/workspace/members/:id', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    const { role } = await readBody(c, NewRole)
    const member = await house.db.transaction().execute(async tx => {
      const member = await lockMember(tx, caller, c.req.param('id'))
      if (role !== 'admin') await mustLeaveAnAdmin(tx, member)
      await tx.updateTable('members').set({ role }).where('id', '=', member.id).execute()
      return memberById(tx, caller, member.id)
    })
    // Who may only look from now on can't go on with the runs that their computers work on. Others can.
    if (!may(role, 'canApproveDocuments')) await endDrivesOf(house, caller, member.id)
    return answer(c, memberRecord(member))
  })

  app.delete('/workspace/members/:id', allowed('canManageMembers'), async c => {
    const caller = c.get('caller')
    await house.db.transaction().execute(async tx => {
      const member = await lockMember(tx, caller, c.req.param('id'))
      await mustLeaveAnAdmin(tx, member)
      await tx
        .updateTable('members')
        .set({ removed_at: house.now().toISOString(), joined_at: null, invite_expires_at: null })
        .where('id', '=', member.id)
        .execute()
      // Their sessions in the application go on, for other workspaces.
      // Those on account pages end: new sessions could begin there.
      if (!member.user_id) return
      await tx
        .deleteFrom('sessions')
        .where('user_id', '=', member.user_id)
        .where('kind', '=', 'portal')
        .execute()
    })
    await endDrivesOf(house, caller, c.req.param('id'))
    return c.body(null, 204)
  })
}

/** Stores a new invite, also for somebody who was removed or whose invite has expired. Answers the member's id. */
function storeInvite(house: House, caller: Caller, { email, role }: Invite): Promise<string> {
  const now = house.now()
  const invite = {
    role,
    invited_at: now.toISOString(),
    invite_expires_at: inviteExpiry(now),
    invite_mailed_at: null,
  }
  return house.db.transaction().execute(async tx => {
    await lockRow(tx, 'workspaces', caller.workspaceId)
    const member = await tx
      .selectFrom('members')
      .selectAll()
      .where('workspace_id', '=', caller.workspaceId)
      .where('email', '=', email)
      .executeTakeFirst()
    if (member && (member.joined_at || (member.invite_expires_at ?? '') > now.toISOString())) {
      throw new Refusal('conflict', `${email} is already a member or has a pending invite.`)
    }

    if (member) {
      await tx.updateTable('members').set(invite).where('id', '=', member.id).execute()
      return member.id
    }
    const id = newId('mbr')
    await tx
      .insertInto('members')
      .values({ id, workspace_id: caller.workspaceId, email, ...invite })
      .execute()
    return id
  })
}

/**
 * Finds a member to change, once all earlier changes of the workspace's members are through: two admins who remove
 * each other at once must not both succeed.
 */
async function lockMember(tx: Tx, caller: Caller, id: string) {
  await lockRow(tx, 'workspaces', caller.workspaceId)
  return memberById(tx, caller, id)
}

/** Refuses to take away the last admin of a workspace. */
async function mustLeaveAnAdmin(db: Db, member: AccountTables['members']): Promise<void> {
  if (member.role !== 'admin' || !member.joined_at) return
  const otherAdmin = await db
    .selectFrom('members')
    .select('id')
    .where('workspace_id', '=', member.workspace_id)
    .where('id', '!=', member.id)
    .where('role', '=', 'admin')
    .where('joined_at', 'is not', null)
    .executeTakeFirst()
  if (!otherAdmin) throw new Refusal('forbidden', 'A workspace needs an admin. Make somebody else one first.')
}

const inviteExpiry = (now: Date) => new Date(now.getTime() + INVITE_LASTS_MS).toISOString()

/**
 * Sends the invite, where others can reach this server. Embedded in the application nothing is sent: whoever is
 * invited signs in at this computer.
 */
async function sendInvite(house: House, caller: Caller, id: string): Promise<void> {
  if (house.embedded) return
  const { email } = await memberById(house.db, caller, id)
  const text = await inviteLetter(house, caller, email)
  try {
    await house.letters.send({ to: email, subject: 'Your invite to Plovin Arbenza', text })
  } catch (error) {
    // The invite stands, and the screen says that it wasn't mailed.
    console.error('[services] invite', error)
    return
  }
  if (!house.letters.byMail) return
  await house.db
    .updateTable('members')
    .set({ invite_mailed_at: house.now().toISOString() })
    .where('id', '=', id)
    .execute()
}

async function inviteLetter(house: House, caller: Caller, email: string): Promise<string> {
  const { name } = await house.db
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', caller.workspaceId)
    .executeTakeFirstOrThrow()
  const paragraphs = [`${caller.displayName} invites you to the workspace “${name}” in Plovin Arbenza.`]
  if (!(await accountOf(house.db, email))) {
    const link = await makeLink(house, email, INVITE_LASTS_MS)
    paragraphs.push(`Choose your password first. This link works once:\n${link}`)
  }
  const query = new URLSearchParams({ workspace: caller.workspaceId, email })
  paragraphs.push(
    `Then sign in as ${email} in the application, or open it from here:\nplovin-sdlc://invite?${query}`,
    `If the application offers you a workspace of your own, it isn’t connected to this server yet. This page says how:\n${house.address}${DOCS_PATH}#connect`,
    'The invite is valid for 7 days.',
  )
  return paragraphs.join('\n\n')
}

/** A member's row, with what their account says. `display_name` and `is_active` are null until they have one. */
interface MemberRow extends Selectable<AccountTables['members']> {
  display_name: string | null
  is_active: 0 | 1 | null
}

/** The query for everybody who has joined or is invited. Rows of people who were removed are left out. */
const selectMembers = (db: Db, workspaceId: string) =>
  db
    .selectFrom('members')
    .leftJoin('users', 'users.id', 'members.user_id')
    .selectAll('members')
    .select(['users.display_name', 'users.is_active'])
    .where('members.workspace_id', '=', workspaceId)
    .where(of => of.or([of('joined_at', 'is not', null), of('invite_expires_at', 'is not', null)]))

async function memberById(db: Db, caller: Caller, id: string): Promise<MemberRow> {
  const row = await selectMembers(db, caller.workspaceId).where('members.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('member')
  return row
}

const memberRecord = (row: MemberRow): WorkspaceMember => ({
  id: row.id,
  email: row.email,
  displayName: row.display_name ?? nameFrom(row.email),
  role: row.role,
  kind: 'member',
  isActive: row.is_active !== 0,
  joinedAt: row.joined_at,
  invitedAt: row.invited_at,
  inviteExpiresAt: row.joined_at ? null : row.invite_expires_at,
  inviteEmailedAt: row.invite_mailed_at,
  expiresAt: null,
})
