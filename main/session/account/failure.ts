// Why signing in, or keeping somebody signed in, didn't work. It stays inside this area and becomes a result, or one
// of the outcomes of the ID token, at its edge.

import { certificateProblem } from '../../../common/node/trust'
import type { AuthError } from '../session-types'

export const RETRY_DEFAULT_MS = 30_000

/** With a delay, the failure will pass by itself: the session stays. The message is for the user. */
export class AuthFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly retryAfterMs?: number,
  ) {
    super(message)
  }
}

/** Nobody answered. */
export function offline(error?: unknown) {
  const certificate = certificateProblem(error)
  const message = `Can’t reach the Plovin sign-in service${certificate ? ` (${certificate})` : ''}.`
  return new AuthFailure('network_error', message, RETRY_DEFAULT_MS)
}

export const noSession = () => new AuthFailure('no_session', 'Your session expired. Sign in again.')

/** The result of an operation that didn't work, whatever it would have given. */
export const refused = ({ code, message }: AuthError) => ({ ok: false as const, error: { code, message } })
