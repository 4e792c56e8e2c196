// Signing in with email and password. On a server embedded in the application, the first to sign in sets up their
// own account by it: there is no password that comes with the product, and nobody to ask for one.

import type { Selectable } from 'kysely'
import type { House } from '../house'
import { logForOperator, networkOf } from '../http/source'
import { lockInstallation } from '../storage/database'
import { forgetKept, keepBriefly, keptIn } from '../storage/passing'
import type { Db } from '../storage/records'
import { forgive, mayTry, succeeded } from './attempts'
import { Email } from './email'
import { addAccount } from './links'
import { hashPassword, PASSWORD_LENGTH, passwordMatches } from './passwords'
import type { Account } from './sessions'
import type { AccountTables } from './tables'

type SignInRefusal =
  | 'INVALID_EMAIL'
  | 'MISSING_PASSWORD'
  | 'INVALID_LOGIN_CREDENTIALS'
  | 'TOO_MANY_ATTEMPTS_TRY_LATER'
  | 'USER_DISABLED'

interface Asker {
  /** The application that this server is embedded in asks, and nobody else can. */
  isApplication: boolean
  /** The address of their computer. */
  source: string
  /** Everybody else may have the same: nobody waits for what others have guessed. */
  isShared?: boolean
}

/** Whoever guesses for one address, or for many, is stopped where they are: colleagues elsewhere still get in. */
const MOST_FROM_ONE_PLACE = 50
const MOST_FROM_ANYWHERE = 100
/** Where somebody has signed in lately, they get in whoever guesses elsewhere. */
const KNOWN_MS = 90 * 24 * 60 * 60_000
const placesOf = (email: string) => `places of ${email}`

export async function signInWithPassword(
  house: House,
  given: { email: unknown; password: unknown },
  asker: Asker,
): Promise<Account | SignInRefusal> {
  const outcome = await signIn(house, given, asker)
  const email = Email.safeParse(given.email).data ?? 'no address'
  const said = typeof outcome === 'string' ? `Sign-in refused (${outcome})` : 'Signed in with a password'
  logForOperator(house, asker.source, `${said}: ${email}`)
  return outcome
}

async function signIn(
  house: House,
  given: { email: unknown; password: unknown },
  asker: Asker,
): Promise<Account | SignInRefusal> {
  const read = Email.safeParse(given.email)
  if (!read.success) return 'INVALID_EMAIL'
  const email = read.data
  const { password } = given
  if (typeof password !== 'string' || !password || password.length > PASSWORD_LENGTH.max) {
    return 'MISSING_PASSWORD'
  }
  const tries = await triesOf(house, email, asker)
  for (const each of tries) {
    if (!(await mayTry(house, ...each))) return 'TOO_MANY_ATTEMPTS_TRY_LATER'
  }
  const noteSignedIn = async () => {
    await Promise.all(tries.map(([what, from]) => succeeded(house, what, from)))
    if (asker.isApplication || asker.isShared) return
    await keepBriefly(house, placesOf(email), networkOf(asker.source), true, KNOWN_MS)
  }

  const known = await accountOf(house.db, email)
  const first = asker.isApplication && !(await anyWorkspace(house.db))
  if ((known || !first) && (await passwordMatches(password, known?.password ?? null, house.passwordCost))) {
    await noteSignedIn()
    return known?.is_active ? toAccount(known) : 'USER_DISABLED'
  }
  if (!first) return 'INVALID_LOGIN_CREDENTIALS'
  if (password.length < PASSWORD_LENGTH.min) return 'MISSING_PASSWORD'

  const hash = await hashPassword(password, house.passwordCost)
  const account = await house.db.transaction().execute(async tx => {
    await lockInstallation(tx)
    if (await anyWorkspace(tx)) return null
    // Nothing belongs to anybody yet, so an account from before is one that was mistyped.
    await tx.deleteFrom('users').execute()
    return addAccount(tx, email, hash, house.now())
  })
  if (!account) return 'INVALID_LOGIN_CREDENTIALS'
  await noteSignedIn()
  return toAccount(account)
}

type Tries = [what: string, from: string, free?: number][]

async function triesOf(
  house: House,
  email: string,
  { isApplication, source, isShared }: Asker,
): Promise<Tries> {
  // Kept apart: what others on this computer guess on the account pages must not lock its user out of the application.
  if (isApplication) return [[email, 'application']]
  const network = networkOf(source)
  const tries: Tries = [[email, network]]
  if (!isShared) tries.push(['anybody', network, MOST_FROM_ONE_PLACE])
  const known = await keptIn(house, placesOf(email))
  if (isShared || !known.some(({ name }) => name === network)) {
    tries.push([email, 'anywhere', MOST_FROM_ANYWHERE])
  }
  return tries
}

/** Whoever has a new password needn't wait for their tries with the old one, and may have lost that one to others. */
export const forgiveMisses = (house: House, email: string): Promise<unknown> =>
  Promise.all([forgive(house, email), forgetKept(house, placesOf(email))])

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
