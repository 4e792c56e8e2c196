// The application itself (its name, its documentation, the folder picker) and signing in.

import type { Installation } from '../../../common/installation'
import type {
  AuthNotice,
  AuthState,
  PasswordSignIn,
  SignInChoice,
  SignInResult,
  SsoDiscovery,
  SsoSignIn,
} from '../../session/session-types'
import { ask, channels, tell } from './operations'

export const IpcChannels = channels(
  'app:',
  {
    appInfo: ask<() => AppInfo>(),
    openDocs: ask<() => void>(),
    pickDirectory: ask<() => string | null>(),
    /** Whether the system has a key store that opens. "locked": it has one that the user could unlock. */
    keepsSecrets: ask<() => boolean | 'locked'>(),
    /** What the screens have given `keepText`, by name. Null: they never have. */
    keptTexts: ask<() => Record<string, string> | null>(),
    /** Keeps a text that must outlive the application, as what the user has typed. Null forgets it. */
    keepText: tell<(name: string, text: string | null) => void>(),
    authBootstrap: ask<() => AuthState>(),
    authInstallation: ask<() => Installation | null>(),
    authSignInPassword: ask<(input: PasswordSignIn) => SignInResult>(),
    authSignInGoogle: ask<(input: SignInChoice) => SignInResult>(),
    authSignInPasskey: ask<(input: SignInChoice) => SignInResult>(),
    authSignInMicrosoft: ask<(input: SignInChoice) => SignInResult>(),
    authSsoDiscover: ask<(email: string) => SsoDiscovery>(),
    authSignInSso: ask<(input: SsoSignIn) => SignInResult>(),
    authPasswordReset: ask<(email: string) => AuthNotice>(),
    auth2faChallenge: ask<() => AuthNotice>(),
    auth2faVerify: ask<(code: string) => SignInResult>(),
    auth2faResend: ask<() => AuthNotice>(),
    authLogout: ask<() => void>(),
  },
  // The names of channels that don't follow from their keys.
  {
    appInfo: 'app:info',
    pickDirectory: 'dialog:pick-directory',
    authBootstrap: 'auth:bootstrap',
    authInstallation: 'auth:installation',
    authSignInPassword: 'auth:sign-in-password',
    authSignInGoogle: 'auth:sign-in-google',
    authSignInPasskey: 'auth:sign-in-passkey',
    authSignInMicrosoft: 'auth:sign-in-microsoft',
    authSsoDiscover: 'auth:sso-discover',
    authSignInSso: 'auth:sign-in-sso',
    authPasswordReset: 'auth:password-reset',
    auth2faChallenge: 'auth:2fa-challenge',
    auth2faVerify: 'auth:2fa-verify',
    auth2faResend: 'auth:2fa-resend',
    authLogout: 'auth:logout',
  },
)

export interface AppInfo {
  name: string
  version: string
  platform: NodeJS.Platform
  arch: string
  shellVersion: string
  runtimeVersion: string
  isPackaged: boolean
  /** What the sign-in screens lead to outside the application. */
  links: { docs: string; changelog: string; status: string; supportEmail: string }
}
