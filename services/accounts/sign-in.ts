// Signing in with email and password. On a server embedded in the application, the first to sign in sets up their
// own account by it: there is no password that comes with the product, and nobody to ask for one.

import type { Selectable } from 'kysely'
import type { House } from '../house'
import { logForOperator, networkOf } from '../http/source'
import { lockInstallation } from '../storage/database'
import { forgetKept, keepBriefly, keptIn } from '../storage/passing'
import type { Db } from '../storage/records'
import { clearAllMisses, clearMisses, startAttempt } from './attempts'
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

/** Who tries to sign in, and from where. */
interface Asker {
  /** True for the application that this server is embedded in: nobody else can ask as it. */
  isApplication: boolean
  /** The address of their computer. */
  source: string
  /** Everybody may ask from the same address, as behind a proxy that doesn't say for whom it asks. */
  isShared?: boolean
}

/** What somebody has typed, or a program has sent: it may be anything. */
interface Credentials {
  email: unknown
  password: unknown
}

/**
 * So many misses from one network, for any addresses, are free.
 * Then that network waits, and colleagues elsewhere still get in.
 */
const FREE_FROM_ONE_NETWORK = 50
/** So many misses for one address, from all networks together, are free. */
const FREE_FROM_ANYWHERE = 100
/** From a network where somebody has signed in lately, they always get in, however much others guess elsewhere. */
const NETWORK_KNOWN_MS = 90 * 24 * 60 * 60_000
const knownNetworksOf = (email: string) => `places of ${email}`

/**
 * The account that the email and the password belong to, or why
 * nobody gets in with them. The operator's log says it, too.
 */
export async function signInWithPassword(
  house: House,
  credentials: Credentials,
  asker: Asker,
): Promise<Account | SignInRefusal> {
  const outcome = await signIn(house, credentials, asker)
  const email = Email.safeParse(credentials.email).data ?? 'no address'
  const event = typeof outcome === 'string' ? `Sign-in refused (${outcome})` : 'Signed in with a password'
  logForOperator(house, asker.source, `${event}: ${email}`)
  return outcome
}

async function signIn(
  house: House,
  credentials: Credentials,
  asker: Asker,
): Promise<Account | SignInRefusal> {
  const parsedEmail = Email.safeParse(credentials.email)
  if (!parsedEmail.success) return 'INVALID_EMAIL'
  const email = parsedEmail.data
  const { password } = credentials
  if (typeof password !== 'string' || !password || password.length > PASSWORD_LENGTH.max) {
    return 'MISSING_PASSWORD'
  }

  const missCounts = await missCountsFor(house, email, asker)
  for (const { target, origin, freeAttempts } of missCounts) {
    if (!(await startAttempt(house, target, origin, freeAttempts))) return 'TOO_MANY_ATTEMPTS_TRY_LATER'
  }
  const noteSignedIn = async () => {
    await Promise.all(missCounts.map(({ target, origin }) => clearMisses(house, target, origin)))
    if (asker.isApplication || asker.isShared) return
    // The name is all that counts, so `true` stands for the value.
    await keepBriefly(house, knownNetworksOf(email), networkOf(asker.source), true, NETWORK_KNOWN_MS)
  }

  const account = await accountOf(house.db, email)
  const canSetUpAccount = asker.isApplication && !(await hasAnyWorkspace(house.db))
  if (account || !canSetUpAccount) {
    // Also without an account: the time that it takes doesn't tell which addresses have one.
    if (await passwordMatches(password, account?.password ?? null, house.passwordCost)) {
      await noteSignedIn()
      return account?.is_active ? toAccount(account) : 'USER_DISABLED'
    }
  }
  if (!canSetUpAccount) return 'INVALID_LOGIN_CREDENTIALS'
  if (password.length < PASSWORD_LENGTH.min) return 'MISSING_PASSWORD'

  const firstAccount = await setUpFirstAccount(house, email, password)
  if (!firstAccount) return 'INVALID_LOGIN_CREDENTIALS'
  await noteSignedIn()
  return firstAccount
}

/** Null when somebody else has made the workspace meanwhile. */
async function setUpFirstAccount(house: House, email: string, password: string): Promise<Account | null> {
  const hash = await hashPassword(password, house.passwordCost)
  const account = await house.db.transaction().execute(async tx => {
    await lockInstallation(tx)
    if (await hasAnyWorkspace(tx)) return null
    // There is no workspace yet, so an earlier account can only be one whose address was mistyped.
    await tx.deleteFrom('users').execute()
    return addAccount(tx, email, hash, house.now())
  })
  return account && toAccount(account)
}

/** One of the counts in which a failed sign-in is a miss. */
interface MissCount {
  target: string
  origin: string
  freeAttempts?: number
}

async function missCountsFor(
  house: House,
  email: string,
  { isApplication, source, isShared }: Asker,
): Promise<MissCount[]> {
  // The application has a count of its own: what others guess on the account pages must not lock its user out of it.
  if (isApplication) return [{ target: email, origin: 'application' }]

  const network = networkOf(source)
  const missCounts: MissCount[] = [{ target: email, origin: network }]
  // From an address that everybody may share, nobody has to wait for what others have guessed.
  if (!isShared) {
    missCounts.push({ target: 'anybody', origin: network, freeAttempts: FREE_FROM_ONE_NETWORK })
  }
  const knownNetworks = await keptIn(house, knownNetworksOf(email))
  if (isShared || !knownNetworks.some(({ name }) => name === network)) {
    missCounts.push({ target: email, origin: 'anywhere', freeAttempts: FREE_FROM_ANYWHERE })
  }
  return missCounts
}

/**
 * For somebody with a new password: they needn't wait after misses with the old one. The networks where that one let
 * somebody in are forgotten as well, since it may have been in other hands.
 */
export const forgiveMisses = (house: House, email: string): Promise<unknown> =>
  Promise.all([clearAllMisses(house, email), forgetKept(house, knownNetworksOf(email))])

export const accountOf = (db: Db, email: string) =>
  db.selectFrom('users').selectAll().where('email', '=', email).executeTakeFirst()

/** The account of a row of `users`. */
export const toAccount = (
  row: Pick<Selectable<AccountTables['users']>, 'id' | 'email' | 'display_name' | 'password_number'>,
): Account => ({
  id: row.id,
  email: row.email,
  displayName: row.display_name,
  passwordNumber: row.password_number,
})

export const hasAnyWorkspace = async (db: Db) =>
  (await db.selectFrom('workspaces').select('id').limit(1).executeTakeFirst()) !== undefined
