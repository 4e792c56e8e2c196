// The codes that go out by mail while the second factor is due.

import { resolveState } from '../account/account'
import { type Answer, isPage, textOf } from '../account/exchange'
import { refused } from '../account/failure'
import { api, currentSession, refreshBearer } from '../account/session'
import type { AuthError, AuthNotice, SignInResult } from '../session-types'

/** The wait before a new code when the service names none. */
const RESEND_COOLDOWN_MS = 60_000

const NOT_SENT: AuthError = { code: 'challenge_failed', message: 'We couldn’t send the code.' }
const NOT_CHECKED: AuthError = { code: 'verify_failed', message: 'We couldn’t check the code.' }
const INVALID: AuthError = {
  code: 'invalid_code',
  message: 'Invalid or expired code. Check the latest email and try again.',
}

const REFUSALS: Readonly<Record<number, AuthError>> = {
  400: INVALID,
  422: INVALID,
  429: { code: 'too_many_attempts', message: 'Too many attempts. Ask for a new code.' },
}

export const twoFactorChallenge = (): Promise<AuthNotice> => twoFactorSend('/api/auth/2fa/challenge')

export const twoFactorResend = (): Promise<AuthNotice> => twoFactorSend('/api/auth/2fa/resend')

async function twoFactorSend(path: string): Promise<AuthNotice> {
  const answer = await api(currentSession(), path, { method: 'POST' }).catch(() => null)
  if (answer?.status === 429) {
    const retryAfterMs = codeCooldownMs(answer)
    const message = `Wait ${Math.ceil(retryAfterMs / 1000)} s before asking for a new code.`
    return { ok: false, error: { code: 'cooldown', message, retryAfterMs } }
  }
  if (!answer || answer.status >= 400 || isPage(answer)) return refused(NOT_SENT)
  return { ok: true, message: 'We sent a 6-digit code to your email.' }
}

/** How long to wait for a new code, by the answer's header or the words of its message, as "Wait 12 s" or "12s". */
function codeCooldownMs({ headers, json }: Answer): number {
  const header = headers.get('retry-after')?.trim() ?? ''
  const seconds = /^\d+$/.test(header) ? header : /(\d+)\s*s\b/.exec(textOf(json.message))?.[1]
  return seconds === undefined ? RESEND_COOLDOWN_MS : Number(seconds) * 1000
}

/** Checks the code. When that fails the session stays, so that the user can try again. */
export async function twoFactorVerify(code: string): Promise<SignInResult> {
  const session = currentSession()
  try {
    const { status } = await api(session, '/api/auth/2fa/verify', { method: 'POST', body: { code } })
    if (!session || status !== 200) return refused(REFUSALS[status] ?? NOT_CHECKED)
    // The token from before the code doesn't count as verified everywhere.
    await refreshBearer(session)
    return { ok: true, state: await resolveState(session) }
  } catch {
    return refused(NOT_CHECKED)
  }
}
