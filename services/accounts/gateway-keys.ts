// Every person's key to the model gateway. It follows from who they are and never changes: the secrets in their vault
// are sealed under it.

import { createHmac, timingSafeEqual } from 'node:crypto'
import type { House } from '../house'

const FORM = /^plv-(usr_[a-z0-9]+)-[\w-]+$/

export async function gatewayKeyOf(house: House, userId: string): Promise<string> {
  const proof = createHmac('sha256', await house.gatewaySecret())
    .update(userId)
    .digest('base64url')
  return `plv-${userId}-${proof}`
}

/** Whether somebody with an active account holds this key. */
export async function isGatewayKey(house: House, key: string): Promise<boolean> {
  const userId = FORM.exec(key)?.[1]
  if (!userId) return false
  const given = Buffer.from(key)
  const expected = Buffer.from(await gatewayKeyOf(house, userId))
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return false
  const person = await house.db
    .selectFrom('users')
    .select('id')
    .where('id', '=', userId)
    .where('is_active', '=', 1)
    .executeTakeFirst()
  return person !== undefined
}
