// Every person's key to the model gateway. It follows from who they are and never changes: the secrets in their vault
// are sealed under it.

import { createHmac, timingSafeEqual } from 'node:crypto'
import type { House } from '../house'

const FORM = /^plv-(usr_[a-z0-9]+)-[\w-]+$/

export async function gatewayKeyOf(house: House, userId: string): Promise<string> {
  const proof = createHmac('sha256', await house.gatewaySecret.read())
    .update(userId)
    .digest('base64url')
  return `plv-${userId}-${proof}`
}

/**
 * Who holds this key; null when nobody with an active account does. Since it never changes, somebody who was removed
 * from the workspace still has theirs.
 */
export async function holderOfKey(house: House, key: string): Promise<{ isMember: boolean } | null> {
  const userId = FORM.exec(key)?.[1]
  if (!userId) return null
  const given = Buffer.from(key)
  const expected = Buffer.from(await gatewayKeyOf(house, userId))
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
  const person = await house.db
    .selectFrom('users')
    .leftJoin('members', join =>
      join.onRef('members.user_id', '=', 'users.id').on('members.joined_at', 'is not', null),
    )
    .select('members.id as memberId')
    .where('users.id', '=', userId)
    .where('users.is_active', '=', 1)
    .executeTakeFirst()
  return person ? { isMember: person.memberId !== null } : null
}
