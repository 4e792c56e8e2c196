// What the sign-in screens ask for. Their arguments are checked where they are used.

import { IpcChannels } from '../core/bridge/app'
import { handle } from '../core/bridge/handlers'
import { bootstrap, logout } from './account/account'
import { getInstallation } from './account/installation'
import { getIdToken } from './account/session'
import { setIdTokenSource } from './id-token'
import { signInWithGoogle, signInWithMicrosoft, signInWithSso } from './sign-in/browser'
import { signInWithPasskey } from './sign-in/passkey'
import { sendPasswordReset, signInWithPassword } from './sign-in/password'
import { discoverSso } from './sign-in/sso'
import { twoFactorChallenge, twoFactorResend, twoFactorVerify } from './sign-in/two-factor'
import { leaveWorkspace } from './workspace/access'

/** From here on, the clients of the services get the token of whoever is signed in. */
export function registerAuthHandlers(): void {
  // `getIdToken` of `account/session` gives null once the session has ended, and throws when a
  // token can't be renewed right now, so clients have to expect both.
  setIdTokenSource(getIdToken)
  handle(IpcChannels.authBootstrap, bootstrap)
  // Null reaches the screen when the server couldn't be asked, which differs from an older
  // server's `UNKNOWN_INSTALLATION`.
  handle(IpcChannels.authInstallation, getInstallation)
  // The order counts: `logout` begins only after `leaveWorkspace` has finished, while the session
  // is still there. If leaving rejects, `logout` doesn't run and the rejection goes to `handle`.
  handle(IpcChannels.authLogout, async () => {
    await leaveWorkspace()
    await logout()
  })
  // `handle` passes the screen's argument second, so the wrappers drop the first one. `input` goes
  // on exactly as it came.
  handle(IpcChannels.authSignInPassword, (_, input) => signInWithPassword(input))
  handle(IpcChannels.authSignInGoogle, (_, input) => signInWithGoogle(input))
  handle(IpcChannels.authSignInMicrosoft, (_, input) => signInWithMicrosoft(input))
  handle(IpcChannels.authSignInPasskey, (_, input) => signInWithPasskey(input))
  handle(IpcChannels.authSsoDiscover, (_, email) => discoverSso(email))
  handle(IpcChannels.authSignInSso, (_, input) => signInWithSso(input))
  handle(IpcChannels.authPasswordReset, (_, email) => sendPasswordReset(email))
  handle(IpcChannels.auth2faChallenge, twoFactorChallenge)
  handle(IpcChannels.auth2faResend, twoFactorResend)
  handle(IpcChannels.auth2faVerify, (_, code) => twoFactorVerify(code))
}
