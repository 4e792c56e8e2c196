// Signing in with an account of Google, Microsoft or the user's company. It happens in the user's own browser, where a page
// of ours opens the provider's window.

import { config } from '../../core/config'
import { signIn, type Tokens } from '../account/account'
import { recordOf, textOf } from '../account/exchange'
import { passwordOr } from '../account/installation'
import { getSignInSettings, type SignInSettings } from '../account/settings'
import type { SignInChoice, SignInResult, SsoSignIn } from '../session-types'
import { askBrowser, type BrowserFlow } from './loopback'
import { type BrowserProvider, buildAuthPageHtml } from './pages'

/**
 * The prefix decides the protocol, and at least one letter, digit, underscore, dot or hyphen has
 * to follow it: "saml.acme" passes, while "google.com" and a bare "saml." don't.
 */
const SSO_PROVIDER_ID = /^(?:saml|oidc)\.[\w.-]+$/

export const signInWithGoogle = (input: SignInChoice): Promise<SignInResult> =>
  signInThroughBrowser({ kind: 'google' }, input, 'We couldn’t sign you in with Google.')

export const signInWithMicrosoft = (input: SignInChoice): Promise<SignInResult> =>
  signInThroughBrowser({ kind: 'microsoft' }, input, 'We couldn’t sign you in with Microsoft.')

export const signInWithSso = (input: SsoSignIn): Promise<SignInResult> =>
  signInThroughBrowser(
    { kind: 'sso', providerId: textOf(recordOf(input).providerId) },
    input,
    'We couldn’t sign you in with SSO.',
  )

function signInThroughBrowser(
  provider: BrowserProvider,
  input: SignInChoice,
  defaultMessage: string,
): Promise<SignInResult> {
  // An error thrown anywhere in the flow ends up in the last function, which names it after the
  // provider: kind "google" gives "google_failed". The user reads the error's own message, and
  // `defaultMessage` only when that is empty, so whatever is thrown below has to be fit for the
  // user's eyes.
  return signIn(
    recordOf(input).remember,
    async givenUp => runBrowserSignInFlow(await getSignInSettings(), provider, givenUp),
    error => ({ code: `${provider.kind}_failed`, message: (error as Error).message || defaultMessage }),
  )
}

async function runBrowserSignInFlow(
  settings: SignInSettings,
  provider: BrowserProvider,
  givenUp: AbortSignal,
): Promise<Tokens> {
  // Checked before a server is started or a browser opened. A missing id is tested as an empty
  // text and fails like a malformed one.
  if (provider.kind === 'sso' && !SSO_PROVIDER_ID.test(provider.providerId ?? '')) {
    throw new Error('The SSO provider for this email is invalid.')
  }
  const { signInLibraryUrl } = config()
  /** What the page recommends to people who have an account already: "email and password or Google" */
  const usualWays = await passwordOr('google')
  const flow: BrowserFlow = {
    name: 'sign-in',
    // The address of the local server isn't needed here, since the page posts its answer to a
    // relative path on the server it came from.
    start: (_, state) => buildAuthPageHtml(settings, provider, signInLibraryUrl, usualWays, state),
    // Both tokens have to be there as text. A throw here also reaches the page, as status 400, so
    // that it shows a failure instead of "All set".
    read({ idToken, refreshToken }) {
      const tokens = { idToken: textOf(idToken), refreshToken: textOf(refreshToken) }
      if (tokens.idToken && tokens.refreshToken) return tokens
      throw new Error('The browser sent back an invalid sign-in.')
    },
  }
  return askBrowser(flow, givenUp)
}
