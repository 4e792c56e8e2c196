// A session lasts from a sign-in to its sign-out. Its refresh token never changes: several parts of the application
// renew at once, and one that came second must not be signed out by it.

import { type House, hashOf, newId, newSecret } from '../house'
import type { SessionKind } from './tables'
import { signToken, TOKEN_SECONDS } from './tokens'

const DAY_MS = 24 * 60 * 60_000
/** How long a session lasts without being renewed. Null: until it is ended, as those of the application do. */
const LASTS_MS: Record<SessionKind, number | null> = {
  app: null,
  portal: TOKEN_SECONDS * 1000,
  mcp: 30 * DAY_MS,
}

interface Tokens {
  idToken: string
  refreshToken: string
}

export interface Account {
  id: string
  email: string
  displayName: string
  /** The number of the password that was theirs when they proved who they are. */
  passwordNumber: number
}

interface SessionOptions {
  /**
   * No code by mail is due for this session: the person has used
   * a passkey, or is fully signed in on the account pages.
   */
  hasSecondFactor?: boolean
}

/** Begins a session. Null when the person has got a new password since they proved who they are. */
export async function openSession(
  house: House,
  account: Account,
  kind: SessionKind,
  { hasSecondFactor = false }: SessionOptions = {},
): Promise<Tokens | null> {
  const now = house.now().toISOString()
  const id = newId('ses')
  const refreshToken = newSecret()
  await house.db.deleteFrom('sessions').where('expires_at', '<', now).execute()

  const isOpened = await house.db.transaction().execute(async tx => {
    // Locks the person's row: a new password comes before this session, and prevents it, or after, and ends it.
    const person = await tx
      .updateTable('users')
      .set({ last_login_at: now })
      .where('id', '=', account.id)
      .where('password_number', '=', account.passwordNumber)
      .executeTakeFirst()
    if (!person.numUpdatedRows) return false

    await tx
      .insertInto('sessions')
      .values({
        id,
        user_id: account.id,
        kind,
        refresh_hash: hashOf(refreshToken),
        expires_at: expiryOf(house, kind),
        two_factor_at: hasSecondFactor ? now : null,
        created_at: now,
      })
      .execute()
    return true
  })
  return isOpened ? { idToken: await signToken(house, account, id), refreshToken } : null
}

/** A new ID token, or null when the session has ended or its owner is deactivated. */
export async function renewSession(
  house: House,
  refreshToken: string,
  kind: SessionKind,
): Promise<{ idToken: string; userId: string } | null> {
  const session = await house.db
    .selectFrom('sessions')
    .innerJoin('users', 'users.id', 'sessions.user_id')
    .select(['sessions.id as sessionId', 'sessions.expires_at'])
    .select(['users.id', 'users.email', 'users.display_name as displayName'])
    .where('sessions.refresh_hash', '=', hashOf(refreshToken))
    .where('sessions.kind', '=', kind)
    .where('users.is_active', '=', 1)
    .executeTakeFirst()
  if (!session || (session.expires_at && session.expires_at < house.now().toISOString())) return null

  if (session.expires_at) {
    await house.db
      .updateTable('sessions')
      .set({ expires_at: expiryOf(house, kind) })
      .where('id', '=', session.sessionId)
      .execute()
  }
  return { idToken: await signToken(house, session, session.sessionId), userId: session.id }
}

/** When a session that is begun or renewed now expires. Null: never. */
function expiryOf(house: House, kind: SessionKind): string | null {
  const lastsMs = LASTS_MS[kind]
  return lastsMs === null ? null : new Date(house.now().getTime() + lastsMs).toISOString()
}
