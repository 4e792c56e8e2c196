// A session lasts from a sign-in to its sign-out. Its refresh token never changes: several parts of the application
// renew at once, and one that came second must not be signed out by it.

import { type House, hashOf, newId, newSecret } from '../house'
import type { SessionKind } from './tables'
import { signToken, TOKEN_SECONDS } from './tokens'

const DAY_MS = 24 * 60 * 60_000
/** How long a session lasts without being renewed; the application's own last until they are ended. */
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

/**
 * Null when the person has got a new password since they proved who they are. `proven`: signed in with a passkey, which
 * counts as the second factor.
 */
export async function openSession(
  house: House,
  person: Account,
  kind: SessionKind,
  proven = false,
): Promise<Tokens | null> {
  const now = house.now().toISOString()
  const id = newId('ses')
  const refreshToken = newSecret()
  await house.db.deleteFrom('sessions').where('expires_at', '<', now).execute()
  const opened = await house.db.transaction().execute(async tx => {
    // Holds the person's row: a new password comes before this session, and prevents it, or after, and ends it.
    const held = await tx
      .updateTable('users')
      .set({ last_login_at: now })
      .where('id', '=', person.id)
      .where('password_number', '=', person.passwordNumber)
      .executeTakeFirst()
    if (!held.numUpdatedRows) return false
    await tx
      .insertInto('sessions')
      .values({
        id,
        user_id: person.id,
        kind,
        refresh_hash: hashOf(refreshToken),
        expires_at: expiry(house, kind),
        two_factor_at: proven ? now : null,
        created_at: now,
      })
      .execute()
    return true
  })
  return opened ? { idToken: await signToken(house, person, id), refreshToken } : null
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
      .set({ expires_at: expiry(house, kind) })
      .where('id', '=', session.sessionId)
      .execute()
  }
  return { idToken: await signToken(house, session, session.sessionId), userId: session.id }
}

function expiry(house: House, kind: SessionKind): string | null {
  const lasts = LASTS_MS[kind]
  return lasts === null ? null : new Date(house.now().getTime() + lasts).toISOString()
}
