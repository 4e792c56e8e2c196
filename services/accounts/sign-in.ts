// Signing in with email and password. On a server embedded in the application, the first to sign in sets up their
// own account by it: there is no password that comes with the product, and nobody to ask for one.

import type { Selectable } from 'kysely'
import type { House } from '../house'
import { type Db, takeTurns } from '../storage/database'
import { mayTry, succeeded } from './attempts'
import { Email } from './email'
import { addAccount } from './links'
import { hashPassword, PASSWORD_LENGTH, passwordMatches } from './passwords'
import type { Account } from './sessions'
import type { AccountTables } from './tables'

export type SignInRefusal =
  | 'INVALID_EMAIL'
  | 'MISSING_PASSWORD'
  | 'INVALID_LOGIN_CREDENTIALS'
  | 'TOO_MANY_ATTEMPTS_TRY_LATER'
  | 'USER_DISABLED'

export async function signInWithPassword(
  house: House,
  given: { email: unknown; password: unknown },
  /** Whether the application asks that this server is embedded in, and nobody else can. */
  mayBeFirst: boolean,
): Promise<Account | SignInRefusal> {
  const read = Email.safeParse(given.email)
  if (!read.success) return 'INVALID_EMAIL'
  const email = read.data
  const { password } = given
  if (typeof password !== 'string' || !password || password.length > PASSWORD_LENGTH.max)
    return 'MISSING_PASSWORD'
  const tries = triesOf(email, mayBeFirst)
  if (!(await mayTry(house, tries))) return 'TOO_MANY_ATTEMPTS_TRY_LATER'

  const known = await accountOf(house.db, email)
  const first = mayBeFirst && !(await anyWorkspace(house.db))
  if ((known || !first) && (await passwordMatches(password, known?.password ?? null, house.passwordCost))) {
    await succeeded(house, tries)
    return known?.is_active ? toAccount(known) : 'USER_DISABLED'
  }
  if (!first) return 'INVALID_LOGIN_CREDENTIALS'
  if (password.length < PASSWORD_LENGTH.min) return 'MISSING_PASSWORD'

  const hash = await hashPassword(password, house.passwordCost)
  const account = await house.db.transaction().execute(async tx => {
    await takeTurns(tx)
    if (await anyWorkspace(tx)) return null
    // Nothing belongs to anybody yet, so an account from before is one that was mistyped.
    await tx.deleteFrom('users').execute()
    return addAccount(tx, email, hash, house.now())
  })
  if (!account) return 'INVALID_LOGIN_CREDENTIALS'
  await succeeded(house, tries)
  return toAccount(account)
}

/** Kept apart: what others on this computer guess on the account pages must not lock its user out of the application. */
const triesOf = (email: string, fromApplication: boolean) =>
  fromApplication ? `application ${email}` : email

/** Whoever has a new password needn't wait for their tries with the old one. */
export async function forgiveMisses(house: House, email: string): Promise<void> {
  for (const fromApplication of [true, false]) await succeeded(house, triesOf(email, fromApplication))
}

export const accountOf = (db: Db, email: string) =>
  db.selectFrom('users').selectAll().where('email', '=', email).executeTakeFirst()

export const toAccount = (
  row: Pick<Selectable<AccountTables['users']>, 'id' | 'email' | 'display_name' | 'password_number'>,
): Account => ({
  id: row.id,
  email: row.email,
  displayName: row.display_name,
  passwordNumber: row.password_number,
})

export const anyWorkspace = async (db: Db) =>
  (await db.selectFrom('workspaces').select('id').limit(1).executeTakeFirst()) !== undefined
