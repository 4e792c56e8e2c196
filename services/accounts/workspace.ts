// The workspace: one for the whole installation. The first person in creates it and is its admin; everybody else
// joins by an invite to their address.

import { z } from 'zod'
import { permissionsOf, type Role } from '../../common/roles'
import type { MeRecord, WorkspaceRecord, WorkspaceSummary } from '../../main/session/account-records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, mustBeAllowed, type Person } from '../http/caller'
import { Refusal } from '../http/refusal'
import { lockInstallation } from '../storage/database'
import type { Db } from '../storage/records'
import { isSinceRemoval, notAMember } from './callers'
import { renewGatewayKey } from './gateway-keys'
import { anyWorkspace } from './sign-in'

const Named = z.object({
  name: z.string().trim().min(1, 'Enter a name for the workspace.').max(100, 'Use at most 100 characters.'),
})

/** These stand before the check of membership: whoever asks may not have one yet. */
export function workspaceRoutes(app: App, house: House): void {
  app.get('/me', async c => {
    const person = c.get('person')
    await acceptInvites(house, person)
    return answer(c, await me(house, person, c.req.header('x-workspace-id')))
  })

  app.get('/workspaces', async c => {
    const memberships = await membershipsOf(house.db, c.get('person'))
    const asked = c.req.header('x-workspace-id') ?? memberships[0]?.workspace_id
    return answer(
      c,
      memberships.map(each => summary(house, each, asked)),
    )
  })

  app.post('/workspace', async c => {
    const person = c.get('person')
    const { name } = await readBody(c, Named)
    const now = house.now().toISOString()
    const id = newId('wks')
    await house.db.transaction().execute(async tx => {
      await lockInstallation(tx)
      if (await anyWorkspace(tx)) {
        if ((await membershipsOf(tx, person)).length === 0) throw await notInvited(house, tx, person)
        throw new Refusal('conflict', 'This server has its workspace already.')
      }
      await tx
        .insertInto('workspaces')
        .values({ id, name, created_at: now, updated_at: now, updated_by: null })
        .execute()
      await tx
        .insertInto('members')
        .values({
          id: newId('mbr'),
          workspace_id: id,
          user_id: person.id,
          email: person.email,
          role: 'admin',
          joined_at: now,
        })
        .execute()
    })
    return answer(c, await me(house, person, id), 201)
  })
}

/** For members only, like everything else. */
export function renameRoute(app: App, house: House): void {
  app.patch('/workspace', async c => {
    const caller = c.get('caller')
    mustBeAllowed(caller, 'canManageMembers')
    const { name } = await readBody(c, Named)
    await house.db
      .updateTable('workspaces')
      .set({ name, updated_at: house.now().toISOString(), updated_by: caller.id })
      .where('id', '=', caller.workspaceId)
      .execute()
    return answer(c, await workspaceRecord(house, caller.workspaceId))
  })
}

async function notInvited(house: House, db: Db, person: Person): Promise<Refusal> {
  const left = await db
    .selectFrom('members')
    .innerJoin('workspaces', 'workspaces.id', 'members.workspace_id')
    .select(['workspaces.name', 'members.joined_at', 'members.invite_expires_at'])
    .where('members.user_id', '=', person.id)
    .where('members.removed_at', 'is not', null)
    .orderBy('members.removed_at', 'desc')
    .executeTakeFirst()
  if (left && (left.joined_at || (left.invite_expires_at ?? '') > house.now().toISOString())) {
    return new Refusal(
      'unauthorized',
      `You were invited to “${left.name}” again. Sign in once more to open it.`,
    )
  }
  return new Refusal(
    'workspace_invitation_required',
    'Only people who were invited can open this workspace.',
    left && { removedFrom: left.name },
  )
}

async function me(house: House, person: Person, asked: string | undefined): Promise<MeRecord> {
  const memberships = await membershipsOf(house.db, person)
  const user = { id: person.id, email: person.email, displayName: person.displayName }
  const current = asked ? memberships.find(each => each.workspace_id === asked) : memberships[0]
  if (!current) {
    if (asked) throw notAMember()
    if (await anyWorkspace(house.db)) throw await notInvited(house, house.db, person)
    return {
      user,
      workspace: null,
      membership: null,
      access: { status: 'setup_required', organization: null },
      permissions: permissionsOf(null),
      workspaces: [],
      onOwnComputer: house.embedded,
    }
  }
  return {
    user,
    onOwnComputer: house.embedded,
    workspace: await workspaceRecord(house, current.workspace_id),
    membership: { id: current.id, role: current.role, email: person.email, displayName: person.displayName },
    access: { status: 'ready', organization: null },
    permissions: permissionsOf(current.role),
    workspaces: memberships.map(each => summary(house, each, current.workspace_id)),
  }
}

/** An account proves its address, so an invite to that address is for its owner. */
async function acceptInvites(house: House, person: Person): Promise<void> {
  const now = house.now().toISOString()
  const joined = await house.db
    .updateTable('members')
    .set({ user_id: person.id, joined_at: now, invite_expires_at: null })
    .where('email', '=', person.email)
    .where('joined_at', 'is', null)
    .where('invite_expires_at', '>', now)
    .where(isSinceRemoval(person.signedInAt))
    .returning('removed_at')
    .execute()
  if (joined.some(({ removed_at }) => removed_at)) await renewGatewayKey(house.db, person.id)
}

const membershipsOf = (db: Db, person: Person) =>
  db
    .selectFrom('members')
    .innerJoin('workspaces', 'workspaces.id', 'members.workspace_id')
    .select(['members.id', 'members.workspace_id', 'members.role', 'workspaces.name'])
    .select(query => [
      query
        .selectFrom('members as first')
        .select('first.user_id')
        .whereRef('first.workspace_id', '=', 'members.workspace_id')
        .where('first.joined_at', 'is not', null)
        .where('first.role', '=', 'admin')
        .orderBy('first.joined_at')
        .orderBy('first.id')
        .limit(1)
        .as('owner'),
      'members.user_id',
    ])
    .where('members.user_id', '=', person.id)
    .where('members.joined_at', 'is not', null)
    .where(isSinceRemoval(person.signedInAt))
    .orderBy('members.joined_at')
    .execute()

const summary = (
  house: House,
  membership: {
    workspace_id: string
    name: string
    role: Role
    owner: string | null
    user_id: string | null
  },
  current: string | undefined,
): WorkspaceSummary => ({
  id: membership.workspace_id,
  name: membership.name,
  kind: kindOf(house),
  role: membership.role,
  isOwner: membership.owner === membership.user_id,
  isCurrent: membership.workspace_id === current,
  available: true,
  reason: null,
})

const kindOf = (house: House) => (house.embedded ? 'personal' : 'organization')

async function workspaceRecord(house: House, id: string): Promise<WorkspaceRecord> {
  const row = await house.db
    .selectFrom('workspaces')
    .leftJoin('users', 'users.id', 'workspaces.updated_by')
    .select(['workspaces.id', 'workspaces.name', 'workspaces.updated_at', 'users.display_name'])
    .where('workspaces.id', '=', id)
    .executeTakeFirstOrThrow()
  return {
    id: row.id,
    name: row.name,
    kind: kindOf(house),
    updatedAt: row.display_name === null ? null : row.updated_at,
    updatedBy: row.display_name === null ? null : { displayName: row.display_name },
  }
}
