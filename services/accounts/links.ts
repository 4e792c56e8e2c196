// One-time links that let a person choose a password: after "Forgot password?", with an invite, and for the first
// account of a server. Whoever has the link has been reached at the address, which is what proves it theirs.

import { capitalized } from '../../common/texts'
import { type House, hashOf, newId, newSecret, portalAddress } from '../house'
import { Refusal } from '../http/refusal'
import { lockInstallation } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import { hashPassword } from './passwords'

export const PASSWORD_PAGE = '/account/password'

/**
 * Makes a link to the page where its owner chooses a password.
 * `email` null: it is for the server's very first account.
 */
export async function makeLink(house: House, email: string | null, lastsMs: number): Promise<string> {
  const now = house.now()
  const secret = newSecret()
  await house.db.deleteFrom('links').where('expires_at', '<', now.toISOString()).execute()
  await house.db
    .insertInto('links')
    .values({
      hash: hashOf(secret),
      email,
      created_at: now.toISOString(),
      expires_at: new Date(now.getTime() + lastsMs).toISOString(),
    })
    .execute()
  return `${portalAddress(house)}${PASSWORD_PAGE}/${secret}`
}

/** Whom an unused link is for, or null when there is none. Looking doesn't use it up: mail programs look too. */
export async function linkOf(house: House, secret: string): Promise<{ email: string | null } | null> {
  const link = await house.db
    .selectFrom('links')
    .select('email')
    .where('hash', '=', hashOf(secret))
    .where('expires_at', '>', house.now().toISOString())
    .executeTakeFirst()
  return link ?? null
}

/** Sets the password that was chosen with a link, and makes the account where there is none yet. */
export async function useLink(
  house: House,
  secret: string,
  chosen: { email: string | null; password: string },
): Promise<{ email: string; isNew: boolean }> {
  const linkUsed = () =>
    new Refusal('link_used', 'This link has been used or has expired. Ask for a new one.')
  if (!(await linkOf(house, secret))) throw linkUsed()

  const password = await hashPassword(chosen.password, house.passwordCost)
  return house.db.transaction().execute(async tx => {
    await lockInstallation(tx)
    const link = await tx
      .deleteFrom('links')
      .where('hash', '=', hashOf(secret))
      .where('expires_at', '>', house.now().toISOString())
      .returning('email')
      .executeTakeFirst()
    const isFirstAccount = link?.email === null && !(await hasAccounts(tx))
    const email = isFirstAccount ? chosen.email : link?.email
    if (!email) throw linkUsed()

    await tx.deleteFrom('links').where('email', '=', email).execute()
    const account = await tx.selectFrom('users').select('id').where('email', '=', email).executeTakeFirst()
    if (account) {
      await replacePassword(tx, account.id, password)
      return { email, isNew: false }
    }
    if (!isFirstAccount && !(await isInvited(tx, email, house.now()))) {
      throw new Refusal('not_invited', 'This invite was withdrawn or has expired. Ask for a new one.')
    }
    await addAccount(tx, email, password, house.now())
    return { email, isNew: true }
  })
}

/**
 * Sets a new password. Somebody else may have the forgotten one, so all
 * sessions end, and the passkeys that were added with it are removed.
 */
async function replacePassword(tx: Tx, userId: string, password: string): Promise<void> {
  // With a higher `password_number`, a sign-in that has begun with the old password can't be finished.
  await tx
    .updateTable('users')
    .set(of => ({ password, password_number: of('password_number', '+', 1) }))
    .where('id', '=', userId)
    .execute()
  for (const table of ['sessions', 'passkeys'] as const) {
    await tx.deleteFrom(table).where('user_id', '=', userId).execute()
  }
}

/** Makes an account. `password` is its hash. */
export async function addAccount(db: Db, email: string, password: string, now: Date) {
  const account = { id: newId('usr'), email, display_name: nameFrom(email), password_number: 0 }
  await db
    .insertInto('users')
    .values({
      ...account,
      password,
      is_active: 1,
      two_factor: 0,
      created_at: now.toISOString(),
      last_login_at: null,
    })
    .execute()
  return account
}

/** Whether an invite to this address is open: neither accepted nor expired. */
export async function isInvited(db: Db, email: string, now: Date): Promise<boolean> {
  const invite = await db
    .selectFrom('members')
    .select('id')
    .where('email', '=', email)
    .where('invite_expires_at', '>', now.toISOString())
    .executeTakeFirst()
  return invite !== undefined
}

export const hasAccounts = async (db: Db) =>
  (await db.selectFrom('users').select('id').limit(1).executeTakeFirst()) !== undefined

/** "ines.halden@example.com" is called "Ines Halden" until somebody knows better. */
export const nameFrom = (email: string) =>
  email
    .replace(/@.*|\+.*/g, '')
    .split(/[._-]+/)
    .filter(Boolean)
    .map(capitalized)
    .join(' ') || email
