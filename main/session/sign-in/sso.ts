// Finds out which company login a work email belongs to. The sign-in itself then runs in the browser.

import { config } from '../../core/config'
import { errorCode, postJson, recordOf, textOf } from '../account/exchange'
import { AuthFailure, refused } from '../account/failure'
import { passwordOr } from '../account/installation'
import type { AuthError, SsoDiscovery } from '../session-types'

const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

const INVALID: AuthError = { code: 'invalid_email', message: 'Enter a valid work email.' }
const notConfigured = (otherWays: string): AuthError => ({
  code: 'sso_not_configured',
  message: `We couldn’t find SSO for this email’s domain. Sign in with ${otherWays}, or contact your company’s admin.`,
})
const UNKNOWN: AuthError = {
  code: 'sso_unavailable',
  message: 'Couldn’t check SSO right now. Check your connection and try again.',
}

/**
 * Looked up last, by HTTP status. A status without an entry, such as 500, ends as `UNKNOWN`.
 */
const REFUSALS: Readonly<Record<number, AuthError>> = {
  422: INVALID,
  429: { code: 'too_many_attempts', message: 'Too many attempts. Try again in a few minutes.' },
}

export async function discoverSso(input: string): Promise<SsoDiscovery> {
  const email = textOf(input).trim()
  if (!EMAIL_PATTERN.test(email)) return refused(INVALID)
  const address = `${config().accountsUrl}/api/auth/sso/discover`
  // The failure becomes a value here, so that the next line can hand its own error on instead of a
  // general one.
  const answer = await postJson(address, { email }).catch((failure: AuthFailure) => failure)
  if (answer instanceof AuthFailure) return refused(answer)
  const { status, json } = answer
  const providerId = textOf(recordOf(json.data).providerId)
  // A 200 without a provider id is no success: it falls through to the refusals below.
  if (status === 200 && providerId) return { ok: true, providerId }
  // This comes before the table of statuses, so a 422 that carries this code still tells the user
  // about the other ways to sign in.
  if (errorCode(json) === 'SSO_NOT_CONFIGURED') {
    // "email and password, Google or Microsoft", without the ways that this server doesn't have.
    return refused(notConfigured(await passwordOr('google', 'microsoft')))
  }
  return refused(REFUSALS[status] ?? UNKNOWN)
}
