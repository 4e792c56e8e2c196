// Every person's keys: one that the secrets in their vault are sealed under, which follows from who they are and never
// changes, and one to the model gateway. They are the same until the person gets a new password: then the gateway no
// longer takes the one that somebody else may have. So it is when they come back after a removal.

import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Selectable } from 'kysely'
import { PERMISSIONS } from '../../common/roles'
import type { House } from '../house'
import type { Db } from '../storage/records'
import { workspaceOf } from './callers'
import type { AccountTables } from './tables'

const FORM = /^plv-(usr_[a-z0-9]+)-[\w-]+$/

type Person = Pick<Selectable<AccountTables['users']>, 'id' | 'password_number'>

/** As clients are told them. Those that know only `token` use it for both. */
export const keysOf = async (house: House, person: Person) => ({
  token: await keyOf(house, person.id, 0),
  gatewayToken: await keyOf(house, person.id, person.password_number),
})

async function keyOf(house: House, owner: string, passwordNumber: number): Promise<string> {
  const proof = createHmac('sha256', await house.gatewaySecret.read())
    .update(passwordNumber ? `${owner} ${passwordNumber}` : owner)
    .digest('base64url')
  return `plv-${owner}-${proof}`
}

/**
 * What a team's secrets are sealed under, so that its stages get them on whichever computer they run: for everybody who
 * may run any.
 */
export async function teamKeyOf(
  house: House,
  holder: Parameters<typeof workspaceOf>[1],
): Promise<string | null> {
  const workspace = await workspaceOf(house.db, holder, PERMISSIONS.canApproveDocuments)
  return workspace ? keyOf(house, workspace.id, 0) : null
}

/** For somebody who comes back: whoever has the computer from before must not come back with them. */
export const renewGatewayKey = (db: Db, userId: string) =>
  db
    .updateTable('users')
    .set(of => ({ password_number: of('password_number', '+', 1) }))
    .where('id', '=', userId)
    .execute()

/** Who holds this key; null when nobody with an active account does. Somebody who was removed from the workspace has theirs still. */
export async function holderOfKey(house: House, key: string): Promise<{ isMember: boolean } | null> {
  const userId = FORM.exec(key)?.[1]
  if (!userId) return null
  const person = await house.db
    .selectFrom('users')
    .leftJoin('members', join =>
      join.onRef('members.user_id', '=', 'users.id').on('members.joined_at', 'is not', null),
    )
    .select(['members.id as memberId', 'users.id', 'users.password_number'])
    .where('users.id', '=', userId)
    .where('users.is_active', '=', 1)
    .executeTakeFirst()
  if (!person) return null
  const given = Buffer.from(key)
  const expected = Buffer.from((await keysOf(house, person)).gatewayToken)
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
  return { isMember: person.memberId !== null }
}
