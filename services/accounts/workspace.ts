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
import { isSessionAfterRemoval, notAMember } from './callers'
import { renewGatewayKey } from './gateway-keys'
import { hasAnyWorkspace } from './sign-in'

const WorkspaceName = z.object({
  name: z.string().trim().min(1, 'Enter a name for the workspace.').max(100, 'Use at most 100 characters.'),
})

/** These routes come before the check that the caller is a member: whoever asks may not be one yet. */
export function workspaceRoutes(app: App, house: House): void {
  app.get('/me', async c => {
    const person = c.get('person')
    await acceptInvites(house, person)
    return answer(c, await meRecord(house, person, c.req.header('x-workspace-id')))
  })

  app.get('/workspaces', async c => {
    const memberships = await membershipsOf(house.db, c.get('person'))
    const currentId = c.req.header('x-workspace-id') ?? memberships[0]?.workspace_id
    return answer(
      c,
      memberships.map(membership => workspaceSummary(house, membership, currentId)),
    )
  })

  app.post('/workspace', async c => {
    const person = c.get('person')
    const { name } = await readBody(c, WorkspaceName)
    const id = await createWorkspace(house, person, name)
    return answer(c, await meRecord(house, person, id), 201)
  })
}

/** This route comes after the check that the caller is a member. */
export function renameRoute(app: App, house: House): void {
  app.patch('/workspace', async c => {
    const caller = c.get('caller')
    mustBeAllowed(caller, 'canManageMembers')
    const { name } = await readBody(c, WorkspaceName)
    await house.db
      .updateTable('workspaces')
      .set({ name, updated_at: house.now().toISOString(), updated_by: caller.id })
      .where('id', '=', caller.workspaceId)
      .execute()
    return answer(c, await workspaceRecord(house, caller.workspaceId))
  })
}

/** Creates the installation's workspace with this person as its admin, and answers its id. There is only one. */
async function createWorkspace(house: House, person: Person, name: string): Promise<string> {
  const now = house.now().toISOString()
  const id = newId('wks')
  await house.db.transaction().execute(async tx => {
    await lockInstallation(tx)
    if (await hasAnyWorkspace(tx)) {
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
  return id
}

/** The refusal for somebody who belongs to no workspace here. It names the one that they were last removed from. */
async function notInvited(house: House, db: Db, person: Person): Promise<Refusal> {
  const leftWorkspace = await db
    .selectFrom('members')
    .innerJoin('workspaces', 'workspaces.id', 'members.workspace_id')
    .select(['workspaces.name', 'members.joined_at', 'members.invite_expires_at'])
    .where('members.user_id', '=', person.id)
    .where('members.removed_at', 'is not', null)
    .orderBy('members.removed_at', 'desc')
    .executeTakeFirst()
  const isInvitedAgain =
    leftWorkspace !== undefined &&
    (leftWorkspace.joined_at !== null || (leftWorkspace.invite_expires_at ?? '') > house.now().toISOString())
  if (isInvitedAgain) {
    return new Refusal(
      'unauthorized',
      `You were invited to “${leftWorkspace.name}” again. Sign in once more to open it.`,
    )
  }
  return new Refusal(
    'workspace_invitation_required',
    'Only people who were invited can open this workspace.',
    leftWorkspace && { removedFrom: leftWorkspace.name },
  )
}

/**
 * Who somebody is, and where they belong. Without a wanted workspace, the first that they joined is the current one.
 */
async function meRecord(
  house: House,
  person: Person,
  wantedWorkspaceId: string | undefined,
): Promise<MeRecord> {
  const memberships = await membershipsOf(house.db, person)
  const user = { id: person.id, email: person.email, displayName: person.displayName }
  const current = wantedWorkspaceId
    ? memberships.find(membership => membership.workspace_id === wantedWorkspaceId)
    : memberships[0]
  if (!current) {
    if (wantedWorkspaceId) throw notAMember()
    if (await hasAnyWorkspace(house.db)) throw await notInvited(house, house.db, person)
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
    workspaces: memberships.map(membership => workspaceSummary(house, membership, current.workspace_id)),
  }
}

/** Lets somebody into the workspaces that have invited their address. Their account proves that it is theirs. */
async function acceptInvites(house: House, person: Person): Promise<void> {
  const now = house.now().toISOString()
  const joined = await house.db
    .updateTable('members')
    .set({ user_id: person.id, joined_at: now, invite_expires_at: null })
    .where('email', '=', person.email)
    .where('joined_at', 'is', null)
    .where('invite_expires_at', '>', now)
    .where(isSessionAfterRemoval(person.signedInAt))
    .returning('removed_at')
    .execute()
  // Somebody comes back after they were removed: their earlier key to the model gateway may be in other hands by now.
  if (joined.some(({ removed_at }) => removed_at)) await renewGatewayKey(house.db, person.id)
}

/** Where somebody is a member. `owner` is the user id of the admin who joined that workspace first. */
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
    .where(isSessionAfterRemoval(person.signedInAt))
    .orderBy('members.joined_at')
    .execute()

const workspaceSummary = (
  house: House,
  membership: {
    workspace_id: string
    name: string
    role: Role
    owner: string | null
    user_id: string | null
  },
  currentId: string | undefined,
): WorkspaceSummary => ({
  id: membership.workspace_id,
  name: membership.name,
  kind: kindOf(house),
  role: membership.role,
  isOwner: membership.owner === membership.user_id,
  isCurrent: membership.workspace_id === currentId,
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
  // Without a name, nobody has renamed the workspace since it was created.
  return {
    id: row.id,
    name: row.name,
    kind: kindOf(house),
    updatedAt: row.display_name === null ? null : row.updated_at,
    updatedBy: row.display_name === null ? null : { displayName: row.display_name },
  }
}
