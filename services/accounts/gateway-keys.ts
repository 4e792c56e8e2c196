// Every person has two keys. The secrets in their vault are sealed under the first: it follows from their id and
// never changes. The second opens the model gateway. Both are the same until the person gets a new password, or comes
// back to the workspace after a removal: from then on the gateway refuses the first, which somebody else may have.

import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Selectable } from 'kysely'
import { PERMISSIONS } from '../../common/roles'
import type { House } from '../house'
import type { Db } from '../storage/records'
import { type Holder, workspaceOf } from './callers'
import type { AccountTables } from './tables'

/** A person's key names its owner: "plv-usr_…-" and a proof that only this installation can make. */
const KEY_PATTERN = /^plv-(usr_[a-z0-9]+)-[\w-]+$/

type Person = Pick<Selectable<AccountTables['users']>, 'id' | 'password_number'>

/** Both keys, as clients get them: `token` opens the person's secrets, and stays the same; `gatewayToken` ends with their password. */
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
 * The key that a team's secrets are sealed under, so that stages can read them on every colleague's computer. Null
 * for those who may not run stages.
 */
export async function teamKeyOf(
  house: House,
  holder: Pick<Holder, 'id' | 'signedInAt'>,
): Promise<string | null> {
  const workspace = await workspaceOf(house.db, holder, PERMISSIONS.canApproveDocuments)
  return workspace ? keyOf(house, workspace.id, 0) : null
}

/** Makes the gateway refuse a person's earlier key: it may be on a computer that somebody else has by now. */
export const renewGatewayKey = (db: Db, userId: string) =>
  db
    .updateTable('users')
    .set(of => ({ password_number: of('password_number', '+', 1) }))
    .where('id', '=', userId)
    .execute()

/**
 * Whether the person with this key belongs to a workspace: whoever was removed still has their key. Null when nobody
 * with an active account has it.
 */
export async function holderOfKey(house: House, key: string): Promise<{ isMember: boolean } | null> {
  const userId = KEY_PATTERN.exec(key)?.[1]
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

  const keys = await keysOf(house, person)
  const givenKey = Buffer.from(key)
  const expectedKey = Buffer.from(keys.gatewayToken)
  if (givenKey.length !== expectedKey.length || !timingSafeEqual(givenKey, expectedKey)) return null
  return { isMember: person.memberId !== null }
}
