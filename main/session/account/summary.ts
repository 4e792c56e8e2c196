// Who is signed in, for other programs to be told: no more than a name and an address.

import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { getIdToken } from '../id-token'
import { exchange, recordOf, requireAnswer } from './exchange'
import { AuthFailure } from './failure'
import { mapUser } from './user'

/**
 * Both ways a session can turn out to be over give this same result: no token to send, or an
 * accounts service that answers the token with an error status.
 */
const sessionExpired = () => fail('unauthorized', 'Your Plovin session expired. Sign in again.')

export async function accountSummary(): Promise<Result<{ email: string; displayName: string }>> {
  try {
    const token = await getIdToken()
    if (!token) return sessionExpired()
    const headers = { authorization: `Bearer ${token}` }
    const answer = requireAnswer(await exchange(`${config().accountsUrl}/api/auth/me`, { headers }))
    if (!answer.ok) return sessionExpired()
    const { email, displayName } = mapUser(recordOf(answer.json.data))
    return ok({ email, displayName })
  } catch (error) {
    // Errors of other kinds go on to the caller. Of the failures, `rate_limited` keeps its code;
    // another, such as `network_error`, becomes `service_unavailable`. The message stays as it
    // was.
    if (!(error instanceof AuthFailure)) throw error
    return fail(error.code === 'rate_limited' ? error.code : 'service_unavailable', error.message)
  }
}
