// Why signing in, or keeping somebody signed in, didn't work. Within this area a failure is thrown; whoever calls from outside
// gets it as a result, or as one of the outcomes of `getIdToken`.

import { certificateProblem } from '../../../common/node/trust'
import type { AuthError } from '../session-types'

export const RETRY_DEFAULT_MS = 30_000

/** `message` is for the user. With `retryAfterMs`, the failure passes by itself, and the session stays. */
export class AuthFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly retryAfterMs?: number,
  ) {
    super(message)
  }
}

/** For a request that nobody has answered. */
export function offline(error?: unknown) {
  const certificate = certificateProblem(error)
  const reason = certificate ? ` (${certificate})` : ''
  const message = `Can’t reach the Plovin sign-in service${reason}.`
  return new AuthFailure('network_error', message, RETRY_DEFAULT_MS)
}

export const noSession = () => new AuthFailure('no_session', 'Your session expired. Sign in again.')

/** The failure as the result of an operation, whatever that would have given. */
export const refused = ({ code, message }: AuthError) => ({ ok: false as const, error: { code, message } })
