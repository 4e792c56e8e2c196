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
import type { AppInfo } from '../window/app-requests'

export const IpcChannels = {
  appInfo: 'app:info',
  openDocs: 'app:open-docs',
  pickDirectory: 'dialog:pick-directory',
  keepsSecrets: 'app:keeps-secrets',
  keptTexts: 'app:kept-texts',
  keepText: 'app:keep-text',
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
} as const

export interface AppRequests {
  'app:info': () => AppInfo
  'app:open-docs': () => void
  'dialog:pick-directory': () => string | null
  /** Whether the system has a key store that opens. */
  'app:keeps-secrets': () => boolean | 'locked'
  /** By their names. Null: none was ever kept. */
  'app:kept-texts': () => Record<string, string> | null
  'auth:bootstrap': () => AuthState
  'auth:installation': () => Installation
  'auth:sign-in-password': (input: PasswordSignIn) => SignInResult
  'auth:sign-in-google': (input: SignInChoice) => SignInResult
  'auth:sign-in-passkey': (input: SignInChoice) => SignInResult
  'auth:sign-in-microsoft': (input: SignInChoice) => SignInResult
  'auth:sso-discover': (email: string) => SsoDiscovery
  'auth:sign-in-sso': (input: SsoSignIn) => SignInResult
  'auth:password-reset': (email: string) => AuthNotice
  'auth:2fa-challenge': () => AuthNotice
  'auth:2fa-verify': (code: string) => SignInResult
  'auth:2fa-resend': () => AuthNotice
  'auth:logout': () => void
}

export interface AppOneWay {
  /** Null: there is none anymore. */
  'app:keep-text': (name: string, text: string | null) => void
}
