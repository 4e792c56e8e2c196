// Who is signed in: how every sign-in ends, what a start of the application or of its window finds, and signing out.

import { onceAtATime } from '../../core/once-at-a-time'
import { inTime } from '../../core/time-limit'
import type { AuthError, AuthState, SignInResult } from '../session-types'
import { jwtExpiryMs } from './claims'
import { errorCode, recordOf, requireAnswer } from './exchange'
import { AuthFailure, noSession, offline, RETRY_DEFAULT_MS, refused } from './failure'
import {
  api,
  clearSession,
  currentSession,
  loadSession,
  persistSession,
  type Session,
  startSession,
} from './session'
import { mapUser, userFromToken } from './user'

/** How long the screens are told "signed in" without asking the service again. */
const RESOLVED_TTL_MS = 5 * 60_000
/** The service has so long to hear that somebody signs out. On this computer that works in any case. */
const LOGOUT_MS = 5000

export const ACCOUNT_DISABLED = 'This Plovin account is deactivated. Contact support to reactivate it.'

const SIGNED_OUT: AuthState = { status: 'unauthenticated', user: null }

const REGISTER_REFUSALS: Readonly<Record<string, AuthError>> = {
  SSO_DOMAIN_MISMATCH: {
    code: 'sso_domain_mismatch',
    message: 'This email isn’t in your company’s SSO domains. Contact your SSO admin.',
  },
  EMAIL_REQUIRED: {
    code: 'email_required',
    message: 'Your company’s login didn’t send your email. Contact your SSO admin.',
  },
}

export interface Tokens {
  idToken: string
  refreshToken: string
  /** In ms since the epoch. Without it, the ID token says it itself. */
  expiresAt?: number
}

/** The attempt to sign in that waits for its tokens. */
let currentAttempt: AbortController | null = null

/** A sign-in page that is still open in the browser could be finished minutes later, by whoever sits there then. */
function giveUpAttempt(): void {
  currentAttempt?.abort(overtaken())
  currentAttempt = null
}

const overtaken = () => new AuthFailure('overtaken', 'This sign-in was given up for a later one.')

/**
 * Every way to sign in comes through here with how it gets its tokens, and what to say when it fails for a reason of
 * its own. The latest attempt counts: one that it overtook changes nothing any more. A failure leaves nobody signed in.
 */
export async function signIn(
  remembered: unknown,
  getTokens: (signal: AbortSignal) => Promise<Tokens>,
  explain: (error: unknown) => AuthError,
): Promise<SignInResult> {
  giveUpAttempt()
  const attempt = new AbortController()
  currentAttempt = attempt
  let session = currentSession()
  try {
    const { refreshToken, idToken, expiresAt = jwtExpiryMs(idToken) } = await getTokens(attempt.signal)
    attempt.signal.throwIfAborted()
    session = startSession(refreshToken, idToken, expiresAt)
    await persistSession(session, remembered === true)
    await registerUser(session)
    const state = await resolveState(session)
    // The window shows the user that this answer names, so it must be about the current session.
    if (session !== currentSession()) throw overtaken()
    return { ok: true, state }
  } catch (error) {
    if (!attempt.signal.aborted) clearSession(session)
    return refused(error instanceof AuthFailure ? error : explain(error))
  }
}

/** Tells the accounts service that its user is here. Only a company's own rules can refuse them. */
async function registerUser(session: Session): Promise<void> {
  const answer = await api(session, '/api/auth/register', { method: 'POST', body: {} }).catch(() => null)
  if (!answer || answer.status < 400) return
  const refusal = REGISTER_REFUSALS[errorCode(answer.json)]
  if (refusal) throw new AuthFailure(refusal.code, refusal.message)
}

/** Asks the accounts service who the user is. Answers "authenticated" or "requires_2fa"; everything else is a failure. */
export async function resolveState(session: Session): Promise<AuthState> {
  const state = await readState(session)
  session.resolved = { state, at: Date.now() }
  return state
}

async function readState(session: Session): Promise<AuthState> {
  const { status, json } = requireAnswer(await api(session, '/api/auth/me'))
  if (status === 401) throw noSession()
  if (status === 403) {
    if (errorCode(json) !== 'TWO_FACTOR_REQUIRED') throw disabled()
    return { status: 'requires_2fa', user: userFromToken(session.bearer?.token ?? '') }
  }
  if (status !== 200 || !json.data) {
    throw new AuthFailure('me_failed', 'We couldn’t load your Plovin profile.', RETRY_DEFAULT_MS)
  }
  const user = mapUser(recordOf(json.data))
  if (!user.isActive) throw disabled()
  const isCodeDue = user.twoFactorEnabled && !user.twoFactorVerifiedAt
  return { status: isCodeDue ? 'requires_2fa' : 'authenticated', user }
}

const disabled = () => new AuthFailure('account_disabled', ACCOUNT_DISABLED)

/** What the window asks when it loads, and again after "unavailable". It never fails. */
export function bootstrap(): Promise<AuthState> {
  // A window that loads has forgotten that it waited for a sign-in.
  giveUpAttempt()
  return resume()
}

const resume = onceAtATime(async (): Promise<AuthState> => {
  const session = currentSession() ?? (await loadSession())
  if (!session) return SIGNED_OUT
  const { resolved } = session
  const isRecent = resolved && Math.abs(Date.now() - resolved.at) < RESOLVED_TTL_MS
  if (isRecent && resolved.state.status === 'authenticated') return resolved.state
  try {
    return await resolveState(session)
  } catch (error) {
    const failure = error instanceof AuthFailure ? error : offline()
    const reason: AuthError = { code: failure.code, message: failure.message }
    const isDisabled = failure.code === 'account_disabled'
    if (isDisabled || failure.code === 'no_session') {
      clearSession(session)
      return isDisabled ? { ...SIGNED_OUT, error: reason } : SIGNED_OUT
    }
    const retryAfterMs = failure.retryAfterMs ?? RETRY_DEFAULT_MS
    return { status: 'unavailable', user: null, error: reason, retryAfterMs }
  }
})

export async function logout(): Promise<void> {
  giveUpAttempt()
  const session = currentSession()
  await inTime(LOGOUT_MS, api(session, '/api/auth/logout', { method: 'POST' }))
  clearSession(session)
}
