// Signing in with a passkey: the account portal does it in the user's own browser and sends the browser back here.

import { isAllowedAccountOrigin } from '../../../common/account-portal'
import { config } from '../../core/config'
import { signIn, type Tokens } from '../account/account'
import { type Body, parseBody, recordOf, textOf } from '../account/exchange'
import type { SignInChoice, SignInResult } from '../session-types'
import { askBrowser, type BrowserFlow } from './loopback'
import { PASSKEY_DONE_HTML, passkeyStartHtml } from './pages'

class Cancelled extends Error {
  // Browsers call it so when somebody cancels a passkey.
  override name = 'NotAllowedError'
}

export const signInWithPasskey = (input: SignInChoice): Promise<SignInResult> =>
  signIn(
    recordOf(input).remember,
    givenUp => runDesktopPasskeyFlow(config().accountPageUrl, givenUp),
    error => ({
      code: error instanceof Cancelled ? 'passkey_cancelled' : 'passkey_failed',
      message: (error as Error).message || 'We couldn’t sign you in with a passkey.',
    }),
  )

async function runDesktopPasskeyFlow(portal: string, givenUp: AbortSignal): Promise<Tokens> {
  if (!isAllowedAccountOrigin(portal)) throw new Error('Invalid account portal origin.')
  const flow: BrowserFlow = {
    name: 'passkey sign-in',
    start: (address, state) => passkeyStartHtml(portalAddress(portal, `${address}/done`, state), state),
    pages: { '/done': PASSKEY_DONE_HTML },
    read: tokensFromPasskeyCallback,
  }
  return askBrowser(flow, givenUp)
}

/**
 * With `response_mode` and `state`, the portal sends its answer as a form, which leaves nothing in the browser's history. A
 * portal that doesn't know these two puts the answer into the address.
 */
function portalAddress(portal: string, callback: string, state: string): string {
  const query = new URLSearchParams({ callback, response_mode: 'form_post', state })
  return `${new URL(portal).origin}/desktop-passkey?${query}`
}

function tokensFromPasskeyCallback({ error, firebaseIdToken, firebaseUser }: Body): Tokens {
  if (error === 'cancelled') throw new Cancelled('Passkey confirmation was cancelled.')
  if (error === 'callback_failed') throw new Error('Could not return the passkey sign-in to the app.')
  if (error) throw new Error(textOf(error))
  // In a form, the record is a text.
  const user = typeof firebaseUser === 'string' ? parseBody(firebaseUser) : recordOf(firebaseUser)
  const tokens = {
    idToken: textOf(firebaseIdToken),
    refreshToken: textOf(recordOf(user.stsTokenManager).refreshToken),
  }
  if (tokens.idToken && tokens.refreshToken) return tokens
  throw new Error('The browser sent back an incomplete passkey sign-in.')
}
