// Signing in with email and password, and asking for a mail with which a forgotten password can be replaced.

import { config } from '../../core/config'
import { OS } from '../../core/platform'
import { ACCOUNT_DISABLED, signIn, type Tokens } from '../account/account'
import { errorCode, isPage, postJson, recordOf, textOf } from '../account/exchange'
import { AuthFailure, refused } from '../account/failure'
import { lifetimeMs } from '../account/session'
import { getSignInSettings } from '../account/settings'
import type { AuthError, AuthNotice, PasswordSignIn, SignInResult } from '../session-types'

const FAILED: AuthError = { code: 'signin_failed', message: 'We couldn’t sign you in. Try again.' }
const WRONG: AuthError = { code: 'invalid_credentials', message: 'Invalid email or password.' }
const INCOMPLETE: AuthError = { code: 'invalid_input', message: 'Enter a valid email and password.' }

/**
 * Keyed by the service's codes in upper case. An unknown email and a wrong password share one
 * answer, so the user isn't told which of the two was wrong.
 */
const REFUSALS: Readonly<Record<string, AuthError>> = {
  EMAIL_NOT_FOUND: WRONG,
  INVALID_PASSWORD: WRONG,
  INVALID_LOGIN_CREDENTIALS: WRONG,
  USER_DISABLED: { code: 'user_disabled', message: ACCOUNT_DISABLED },
  TOO_MANY_ATTEMPTS_TRY_LATER: {
    code: 'too_many_attempts',
    message: 'Too many attempts. Try again in a few minutes.',
  },
  MISSING_PASSWORD: INCOMPLETE,
  MISSING_EMAIL: INCOMPLETE,
  INVALID_EMAIL: INCOMPLETE,
}

const NOT_MAILED: AuthError = { code: 'reset_failed', message: 'We couldn’t send the email. Try again.' }

/**
 * Keyed by HTTP status, unlike the refusals of a password. A status that isn't here, such as 500,
 * becomes NOT_MAILED.
 */
const RESET_REFUSALS: Readonly<Record<number, AuthError>> = {
  422: { code: 'invalid_input', message: 'Enter a valid email.' },
  429: { code: 'too_many_attempts', message: 'Too many requests. Wait a few minutes and try again.' },
}

export function signInWithPassword(input: PasswordSignIn): Promise<SignInResult> {
  const { email, password, remember } = recordOf(input)
  // The email is trimmed because spaces slip in when it is typed or pasted. The password goes out
  // as it was entered, since a space can be part of it.
  return signIn(
    remember,
    () => passwordSignIn(textOf(email).trim(), textOf(password)),
    () => FAILED,
  )
}

async function passwordSignIn(email: string, password: string): Promise<Tokens> {
  const { apiKey } = await getSignInSettings()
  const address = `${config().identityUrl}/accounts:signInWithPassword?key=${encodeURIComponent(apiKey)}`
  // A request that fails altogether becomes null. It then carries no error text, and so ends as
  // the general FAILED below.
  const answer = await postJson(address, { email, password, returnSecureToken: true }).catch(() => null)
  const { idToken, refreshToken, expiresIn, error } = answer?.json ?? {}
  // Success takes a good status and both tokens. A 200 without them, as from some other server on
  // the way, is treated as a refusal.
  if (!answer?.ok || !textOf(idToken) || !textOf(refreshToken)) {
    throw signInProblem(textOf(recordOf(error).message))
  }
  // `expiresIn` is a span, so it is turned into a point in time on this computer's clock as soon
  // as the answer is in.
  return {
    idToken: textOf(idToken),
    refreshToken: textOf(refreshToken),
    expiresAt: Date.now() + lifetimeMs(expiresIn),
  }
}

/** The failure that the service's text stands for. It is "CODE" or "CODE : why". */
function signInProblem(text: string): AuthFailure {
  // "too_many_attempts_try_later : Wait." is cut at the colon, trimmed and raised to
  // "TOO_MANY_ATTEMPTS_TRY_LATER". A code that REFUSALS doesn't have gives FAILED.
  const refusalCode = text.split(':', 1)[0]!.trim().toUpperCase()
  const { code, message } = REFUSALS[refusalCode] ?? FAILED
  return new AuthFailure(code, message)
}

export async function sendPasswordReset(input: string): Promise<AuthNotice> {
  const email = textOf(input).trim()
  // The failure is kept as a value, so that one `instanceof` tells a request that got no usable
  // answer from a reply whose status can be read.
  const answer = await postJson(config().passwordResetUrl, { email }).catch((failure: AuthFailure) => failure)
  if (answer instanceof AuthFailure) return refused(answer)
  // The services on this computer send no mail: they open the link in the browser. Where they can't, their own sentence says so.
  if (errorCode(answer.json) === 'NO_BROWSER') {
    return refused({ ...NOT_MAILED, message: textOf(recordOf(answer.json.error).message) })
  }
  // A page counts as a failure even with status 200: it comes from something like a Wi-Fi login,
  // not from the service. As 200 isn't in RESET_REFUSALS, the user then reads NOT_MAILED.
  if (!answer.ok || isPage(answer)) return refused(RESET_REFUSALS[answer.status] ?? NOT_MAILED)

  // Only the services on this computer answer `opened`. False: nobody has this address, so there was no link to open.
  const { opened, byMail } = recordOf(answer.json.data)
  // Both comparisons are strict because a missing `opened` means neither: such an answer goes on
  // to the message at the end.
  if (opened === true) {
    return { ok: true, message: 'Choose a new password in your browser: its page is open for 30 minutes.' }
  }
  if (opened === false) {
    return refused({
      ...NOT_MAILED,
      message: `Nobody has an account or an invite as ${email} on ${OS.thisDevice}.`,
    })
  }

  // Only an explicit false changes the sentence; an answer without `byMail` counts as mailed.
  // Either way the message begins with "If there’s an account", which leaves open whether the
  // address is known.
  const nextStep =
    byMail === false
      ? 'whoever runs your team’s server has a link for you now: it sends no e-mail, so ask them.'
      : 'the instructions are on their way.'
  return {
    ok: true,
    message: `If there’s an account for ${email}, ${nextStep} The reset link is valid for 30 minutes.`,
  }
}
