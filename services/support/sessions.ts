// Keeps who lets others look on at their application, and who does. Each account has one session at most, which
// expires. Every server of an installation finds it. What is looked at isn't kept.

import { createHash } from 'node:crypto'
import { hashedForm, normalizeCode } from '../../common/support'
import { isSessionAfterRemoval } from '../accounts/callers'
import type { House } from '../house'
import { keptIn, updateKept } from '../storage/passing'
import type { Helper, Session } from './records'

/** Where the sessions are kept, by the user's id. */
const SESSIONS = 'support'
const MINUTE_MS = 60_000
const LONGEST_MIN = 60
/** A helper who has asked for nothing for so long counts as gone. */
const AWAY_AFTER_MS = 10 * MINUTE_MS
/** An expired session is kept for so long, so that nobody begins another one with its code. */
const KEPT_AFTER_END_MS = 60 * MINUTE_MS

/** The hash of a code, in whatever form somebody types it. Null when it isn't one. */
export function hashOfCode(typed: string): string | null {
  const code = normalizeCode(typed)
  return code && createHash('sha256').update(hashedForm(code)).digest('hex')
}

/**
 * Begins a session, or goes on with the one that has this code. `before` is the user's session until now. Refused
 * when the code has expired, or another account uses it.
 */
export async function beginSession(
  house: House,
  userId: string,
  { codeHash, tunnel, ttlMin }: Pick<Session, 'codeHash' | 'tunnel'> & { ttlMin: number },
): Promise<{ session: Session; before: Session | null } | 'expired' | 'codeInUse'> {
  const sessions = await keptIn<Session>(house, SESSIONS)
  if (sessions.some(({ name, value }) => name !== userId && value.codeHash === codeHash)) return 'codeInUse'

  const { before, after } = await changeSession(house, userId, (current, now) => {
    const resumed = current?.codeHash === codeHash ? current : null
    // Connecting again never prolongs a session.
    const expiresAt = Math.min(
      now + Math.min(ttlMin, LONGEST_MIN) * MINUTE_MS,
      resumed?.expiresAt ?? Number.POSITIVE_INFINITY,
    )
    return expiresAt <= now ? null : { codeHash, tunnel, expiresAt, helper: resumed?.helper ?? null }
  })
  return after ? { session: after, before } : 'expired'
}

/** A session, and whose application it is about. */
export interface UserSession {
  userId: string
  session: Session
}

/** The session of this user. Null when there is none, or it has expired. */
export async function sessionOf(house: House, userId: string): Promise<Session | null> {
  const sessions = await runningSessions(house)
  return sessions.find(running => running.userId === userId)?.session ?? null
}

export async function sessionWithCode(house: House, codeHash: string): Promise<UserSession | null> {
  const sessions = await runningSessions(house)
  return sessions.find(({ session }) => session.codeHash === codeHash) ?? null
}

/** The session at which the assistant with this sign-in looks on. */
export async function sessionHelpedBy(house: House, sessionId: string): Promise<UserSession | null> {
  const sessions = await runningSessions(house)
  return sessions.find(({ session }) => session.helper?.sessionId === sessionId) ?? null
}

async function runningSessions(house: House): Promise<UserSession[]> {
  const now = house.now().getTime()
  const sessions = await keptIn<Session>(house, SESSIONS)
  return sessions
    .filter(({ value }) => value.expiresAt > now)
    .map(({ name, value }) => ({ userId: name, session: value }))
}

/** The connection to the application is gone. Its session waits for the next connection. */
export const noteDisconnected = (house: House, userId: string, tunnelId: string) =>
  changeSession(house, userId, current =>
    current?.tunnel?.id === tunnelId ? { ...current, tunnel: null } : null,
  )

/** The user has ended the session in their application. */
export const endSession = (house: House, userId: string, tunnelId: string) =>
  changeSession(house, userId, current =>
    current?.tunnel?.id === tunnelId ? { ...current, tunnel: null, helper: null, expiresAt: 0 } : null,
  )

/** Begins to look on. Only one person can at a time: null when somebody else does, or the session is over. */
export async function enterSession(
  house: House,
  userId: string,
  codeHash: string,
  helper: Omit<Helper, 'since' | 'calledAt'>,
): Promise<Session | null> {
  const { after } = await changeSession(house, userId, (current, now) => {
    if (current?.codeHash !== codeHash || current.expiresAt <= now) return null
    const otherHelper = current.helper?.sessionId === helper.sessionId ? null : current.helper
    if (otherHelper && !isAway(otherHelper, now)) return null
    return { ...current, helper: { ...helper, since: new Date(now).toISOString(), calledAt: now } }
  })
  return after
}

/**
 * Notes that a helper asks for something, so that they don't
 * count as gone. Null when they don't look on, or no longer.
 */
export async function noteRequest(house: House, userId: string, sessionId: string): Promise<Session | null> {
  const { after } = await changeSession(house, userId, (current, now) => {
    if (current?.helper?.sessionId !== sessionId) return null
    if (current.expiresAt <= now || isAway(current.helper, now)) return null
    return { ...current, helper: { ...current.helper, calledAt: now } }
  })
  return after
}

/** The helper with this sign-in stops looking on. */
export const leaveSession = (house: House, userId: string, sessionId: string) =>
  changeSession(house, userId, current =>
    current?.helper?.sessionId === sessionId ? { ...current, helper: null } : null,
  )

export const isAway = (helper: Helper, now: number) => now - helper.calledAt >= AWAY_AFTER_MS

/** Whether the owner of an assistant's sign-in may look on at a user: admins may, at the members of their workspace. */
export async function canHelp(house: House, sessionId: string, userId: string): Promise<boolean> {
  const row = await house.db
    .selectFrom('sessions')
    .innerJoin('users', 'users.id', 'sessions.user_id')
    .innerJoin('members', 'members.user_id', 'users.id')
    .innerJoin('members as helped', 'helped.workspace_id', 'members.workspace_id')
    .select('sessions.id')
    .where('sessions.id', '=', sessionId)
    .where('sessions.kind', '=', 'mcp')
    .where('users.is_active', '=', 1)
    .where('members.role', '=', 'admin')
    .where('members.joined_at', 'is not', null)
    .where(isSessionAfterRemoval())
    .where('helped.user_id', '=', userId)
    .where('helped.joined_at', 'is not', null)
    .executeTakeFirst()
  return row !== undefined
}

interface SessionChange {
  before: Session | null
  /** Null when the session has stayed as it was. */
  after: Session | null
}

/** Replaces a user's session by what `next` makes of it. When that answers null, the session stays as it is. */
async function changeSession(
  house: House,
  userId: string,
  next: (current: Session | null, now: number) => Session | null,
): Promise<SessionChange> {
  const now = house.now().getTime()
  const change: SessionChange = { before: null, after: null }
  await updateKept<Session>(house, SESSIONS, userId, current => {
    const replacement = next(current ?? null, now)
    change.before = current ?? null
    change.after = replacement
    if (!replacement) return null
    return {
      value: replacement,
      lastsMs: Math.max(0, replacement.expiresAt - now) + KEPT_AFTER_END_MS,
    }
  })
  return change
}
