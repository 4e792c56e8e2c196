// The session that this process holds: a refresh token, which may outlive the process in a sealed file, and the
// short-lived ID token that is renewed with it. What belongs to a session is kept in it, so that an answer that comes
// after a sign-out or another sign-in changes nothing.

import { config } from '../../core/config'
import { remember } from '../../core/process'
import { readSealedFile, removeSealedFile, writeSealedFile } from '../../core/sealed-file'
import { sessionChanged } from '../id-token'
import type { AuthState } from '../session-types'
import { type Answer, type Body, exchange, recordOf, requireAnswer, textOf } from './exchange'
import { AuthFailure, noSession } from './failure'
import { getSignInSettings } from './settings'

const SESSION_FILE = 'plovin-session.bin'
/** An ID token with less than this left is renewed before it is used. */
const MARGIN_MS = 60_000
const HOUR_MS = 60 * 60_000

export interface Session {
  refreshToken: string
  bearer: Bearer | null
  renewing: Promise<string> | null
  /** What the accounts service last said about the user. */
  resolved: { state: AuthState; at: number } | null
}

/**
 * An ID token, and when it ends by two clocks: that of the system goes on while the computer sleeps, and that of this process
 * can't be set back.
 */
interface Bearer {
  token: string
  endsAt: number
  endsAtUptime: number
}

let current: Session | null = null

export const currentSession = (): Session | null => current

/** `expiresAt`: when the ID token ends, in ms since the epoch. */
export function startSession(refreshToken: string, idToken: string, expiresAt: number): Session {
  current = sessionOf(refreshToken)
  current.bearer = bearerOf(idToken, expiresAt - Date.now())
  sessionChanged()
  return current
}

/** Forgets the session here and on disk, unless another one has begun since. */
export function clearSession(session: Session | null): void {
  if (session !== current) return
  removeFile()
  if (!current) return
  current = null
  sessionChanged()
}

let lastSave = Promise.resolve()

/** Keeps the session for the next start when the user asked for it; else forgets an earlier one. */
export function persistSession(session: Session, isRemembered: boolean): Promise<void> {
  // One after the other: the file belongs to the latest session, however long an earlier one took to be sealed.
  lastSave = lastSave.then(() => saveSession(session, isRemembered))
  return lastSave
}

async function saveSession(session: Session, isRemembered: boolean): Promise<void> {
  if (session !== current) return
  if (!isRemembered) return removeFile()
  const saved = await writeSealedFile(SESSION_FILE, { refreshToken: session.refreshToken })
  if (!saved.ok) console.warn(`[plovin] The session won’t outlive this start. ${saved.error.message}`)
  // The user has signed out while it was being sealed: the file must not bring the session back.
  if (session !== current) removeFile()
}

/** The session of an earlier start, when there is one that this user's key store opens. */
export async function loadSession(): Promise<Session | null> {
  const refreshToken = textOf(recordOf(await readSealedFile(SESSION_FILE)).refreshToken)
  if (refreshToken) current ??= sessionOf(refreshToken)
  return current
}

function removeFile(): void {
  try {
    removeSealedFile(SESSION_FILE)
  } catch {
    // The service has been told of the sign-out: what is left opens nothing.
  }
}

function sessionOf(refreshToken: string): Session {
  // Here and below, `remember` has logs show this name in place of the token.
  remember('session', refreshToken)
  return { refreshToken, bearer: null, renewing: null, resolved: null }
}

/** A token is used for an hour at most: it says when it ends by the service's clock, and ours may be wrong. */
function bearerOf(token: string, lifetimeMs: number): Bearer {
  remember('ID token', token)
  const usedMs = Math.min(lifetimeMs, HOUR_MS)
  return { token, endsAt: Date.now() + usedMs, endsAtUptime: performance.now() + usedMs }
}

const isFresh = ({ endsAt, endsAtUptime }: Bearer) =>
  Date.now() < endsAt - MARGIN_MS && performance.now() < endsAtUptime - MARGIN_MS

/** The ID token. When it is about to end it is renewed first, only once for all who ask at the same time. */
async function getBearer(session: Session | null): Promise<string> {
  if (!session) throw new AuthFailure('no_session', 'Your session expired.')
  if (session.bearer && isFresh(session.bearer)) return session.bearer.token
  session.renewing ??= refreshBearer(session).finally(() => {
    session.renewing = null
  })
  return session.renewing
}

export async function refreshBearer(session: Session): Promise<string> {
  const { apiKey } = await getSignInSettings()
  const address = `${config().tokenUrl}/token?key=${encodeURIComponent(apiKey)}`
  const form = { grant_type: 'refresh_token', refresh_token: session.refreshToken }
  const { ok, json } = requireAnswer(
    await exchange(address, { method: 'POST', body: new URLSearchParams(form) }),
  )
  const token = textOf(json.id_token)
  if (!ok || !token) throw noSession()
  session.bearer = bearerOf(token, lifetimeMs(json.expires_in))
  const refreshToken = textOf(json.refresh_token)
  if (refreshToken && refreshToken !== session.refreshToken) {
    remember('session', refreshToken)
    session.refreshToken = refreshToken
  }
  return token
}

/** How long a token lasts. Services give it in seconds, as a number or as text. */
export const lifetimeMs = (seconds: unknown): number => Number(seconds) * 1000 || HOUR_MS

/**
 * For the rest of the application: a token, or null when the session has ended. Fails when it can't be renewed right now.
 * `refusedToken`: one that a service has refused, and that must not be used again.
 */
export async function getIdToken(refusedToken?: string): Promise<string | null> {
  if (refusedToken && current?.bearer?.token === refusedToken) current.bearer = null
  try {
    return await getBearer(current)
  } catch (error) {
    if (error instanceof AuthFailure && error.code === 'no_session') return null
    throw error
  }
}

/** A request to the accounts service in the user's name. */
export async function api(
  session: Session | null,
  path: string,
  { method = 'GET', body }: { method?: string; body?: Body } = {},
): Promise<Answer> {
  const sendRequest = async () => {
    const headers = {
      authorization: `Bearer ${await getBearer(session)}`,
      'content-type': 'application/json',
    }
    return exchange(config().accountsUrl + path, { method, headers, body: body && JSON.stringify(body) })
  }
  const answer = await sendRequest()
  if (answer.status !== 401 || !session || method !== 'GET') return answer
  // When the service's clock was set right, it refuses tokens from before. The session still counts, and gives a new one.
  session.bearer = null
  return sendRequest()
}
