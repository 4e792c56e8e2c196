// Who lets somebody look on, and who does: one row an account, which expires. Every server of an installation finds it, and
// it says nothing of what is looked at.

import { createHash } from 'node:crypto'
import { hashedForm, normalizeCode } from '../../common/support'
import { isSessionAfterRemoval } from '../accounts/callers'
import type { House } from '../house'
import { keptIn, updateKept } from '../storage/passing'
import type { Helper, Session } from './records'

const PLACE = 'support'
const MINUTE_MS = 60_000
const LONGEST_MIN = 60
/** Whoever asks for nothing for so long has left. */
const AWAY_MS = 10 * MINUTE_MS
/** A code that is over stays known for a while: it doesn't begin anew. */
const KNOWN_MS = 60 * MINUTE_MS

/** For a code in any form in which somebody types it. Null: it is none. */
export function hashOfCode(typed: string): string | null {
  const code = normalizeCode(typed)
  return code && createHash('sha256').update(hashedForm(code)).digest('hex')
}

/**
 * Begins a session, or goes on with the one that has this code. `before` is what it takes the place of. Refused when the code
 * is over, or another account's.
 */
export async function begin(
  house: House,
  userId: string,
  asked: Pick<Session, 'codeHash' | 'tunnel'> & { ttlMin: number },
): Promise<{ session: Session; before: Session | null } | 'expired' | 'codeInUse'> {
  const { codeHash, tunnel, ttlMin } = asked
  const others = await keptIn<Session>(house, PLACE)
  if (others.some(({ name, value }) => name !== userId && value.codeHash === codeHash)) return 'codeInUse'
  const { before, after: session } = await change(house, userId, (known, now) => {
    const same = known?.codeHash === codeHash ? known : null
    const expiresAt = Math.min(
      now + Math.min(ttlMin, LONGEST_MIN) * MINUTE_MS,
      same?.expiresAt ?? Number.POSITIVE_INFINITY,
    )
    return expiresAt <= now ? null : { codeHash, tunnel, expiresAt, helper: same?.helper ?? null }
  })
  return session ? { session, before } : 'expired'
}

/** As it is now; null when it is over. */
export async function sessionOf(house: House, userId: string): Promise<Session | null> {
  return (await running(house)).find(one => one.userId === userId)?.session ?? null
}

export async function sessionWith(house: House, codeHash: string) {
  return (await running(house)).find(({ session }) => session.codeHash === codeHash) ?? null
}

/** The one at which this assistant looks. */
export async function sessionHelpedBy(house: House, sessionId: string) {
  return (await running(house)).find(({ session }) => session.helper?.sessionId === sessionId) ?? null
}

async function running(house: House): Promise<{ userId: string; session: Session }[]> {
  const now = house.now().getTime()
  return (await keptIn<Session>(house, PLACE))
    .filter(({ value }) => value.expiresAt > now)
    .map(({ name, value }) => ({ userId: name, session: value }))
}

/** The connection is gone; the session waits for the next one. */
export const disconnected = (house: House, userId: string, tunnelId: string) =>
  change(house, userId, known => (known?.tunnel?.id === tunnelId ? { ...known, tunnel: null } : null))

/** The user has ended it. */
export const end = (house: House, userId: string, tunnelId: string) =>
  change(house, userId, known =>
    known?.tunnel?.id === tunnelId ? { ...known, tunnel: null, helper: null, expiresAt: 0 } : null,
  )

/** Takes the one place there is. Null: somebody else has it, or the session is over. */
export async function enter(
  house: House,
  userId: string,
  codeHash: string,
  helper: Omit<Helper, 'since' | 'calledAt'>,
): Promise<Session | null> {
  const { after } = await change(house, userId, (known, now) => {
    if (known?.codeHash !== codeHash || known.expiresAt <= now) return null
    if (known.helper && known.helper.sessionId !== helper.sessionId && !isAway(known.helper, now)) return null
    return { ...known, helper: { ...helper, since: new Date(now).toISOString(), calledAt: now } }
  })
  return after
}

/** For each thing that is asked for. Null: whoever asks has left, or never came. */
export async function ask(house: House, userId: string, sessionId: string): Promise<Session | null> {
  const { after } = await change(house, userId, (known, now) => {
    if (known?.helper?.sessionId !== sessionId || known.expiresAt <= now || isAway(known.helper, now)) {
      return null
    }
    return { ...known, helper: { ...known.helper, calledAt: now } }
  })
  return after
}

export const leave = (house: House, userId: string, sessionId: string) =>
  change(house, userId, known => (known?.helper?.sessionId === sessionId ? { ...known, helper: null } : null))

export const isAway = (helper: Helper, now: number) => now - helper.calledAt >= AWAY_MS

/**
 * Whether this sign-in is that of an assistant whose owner may look on at somebody: an admin of a workspace in which they are.
 * Read anew each time.
 */
export async function mayHelp(house: House, sessionId: string, userId: string): Promise<boolean> {
  const found = await house.db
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
  return found !== undefined
}

/** `next` null leaves it as it is. */
async function change(
  house: House,
  userId: string,
  next: (known: Session | null, now: number) => Session | null,
) {
  const now = house.now().getTime()
  const seen = { before: null as Session | null, after: null as Session | null }
  await updateKept<Session>(house, PLACE, userId, known => {
    seen.before = known ?? null
    seen.after = next(seen.before, now)
    return seen.after && { value: seen.after, lastsMs: Math.max(0, seen.after.expiresAt - now) + KNOWN_MS }
  })
  return seen
}
