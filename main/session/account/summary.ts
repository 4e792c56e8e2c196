// Who is signed in, for other programs to be told: no more than a name and an address.

import { config } from '../../core/config'
import { fail, ok, type Result } from '../../core/result'
import { getIdToken } from '../id-token'
import { exchange, mustSpeak, recordOf } from './exchange'
import { AuthFailure } from './failure'
import { mapUser } from './user'

export async function accountSummary(): Promise<Result<{ email: string; displayName: string }>> {
  try {
    const token = await getIdToken()
    const headers = { authorization: `Bearer ${token}` }
    const answer = token
      ? mustSpeak(await exchange(`${config().accountsUrl}/api/auth/me`, { headers }))
      : null
    if (!answer?.ok) return fail('unauthorized', 'Your Plovin session expired. Sign in again.')
    const { email, displayName } = mapUser(recordOf(answer.json.data))
    return ok({ email, displayName })
  } catch (error) {
    if (!(error instanceof AuthFailure)) throw error
    return fail(error.code === 'rate_limited' ? error.code : 'service_unavailable', error.message)
  }
}
