// Who is signed in, as the screens see it, and what the rest of the main process is told about it. No token ever
// reaches a screen.

import type { Off } from '../shell/types'

export interface User {
  /** Empty until the second factor is verified. */
  id: string
  firebaseUid: string
  email: string
  displayName: string
  role: string
  locale: string | null
  isActive: boolean
  twoFactorEnabled: boolean
  twoFactorVerifiedAt: string | null
  createdAt: string | null
  lastLoginAt: string | null
  /** "maintenance": the maker's support staff. */
  accountType: 'standard' | 'maintenance' | 'demo'
}

export interface AuthState {
  status: 'unauthenticated' | 'requires_2fa' | 'authenticated' | 'unavailable'
  /** Known when signed in, also while the second factor is due. */
  user: User | null
  /** For "unavailable", and for "unauthenticated" when the account proved deactivated. */
  error?: AuthError
  /** For "unavailable": how long to wait before asking again. */
  retryAfterMs?: number
}

export interface AuthError {
  code: string
  /** A whole sentence for the user. */
  message: string
}

/** What every way to sign in ends with, and the check of a two-factor code. */
export type SignInResult = { ok: true; state: AuthState } | { ok: false; error: AuthError }

/** Says that a mail was sent, or why not. `retryAfterMs`: how long until a new code may be asked for. */
export type AuthNotice =
  { ok: true; message: string } | { ok: false; error: AuthError & { retryAfterMs?: number } }

export type SsoDiscovery = { ok: true; providerId: string } | { ok: false; error: AuthError }

export interface SignInChoice {
  /** The user stays signed in after the application was closed. */
  remember: boolean
}

export interface PasswordSignIn extends SignInChoice {
  email: string
  password: string
}

export interface SsoSignIn extends SignInChoice {
  providerId: string
}

/**
 * The token that every request to the services carries. Null: nobody is signed in, or the session has ended. Rejects, with a
 * message for the user, when it can't be renewed right now. `refusedToken`: one that a service has refused, so that a new
 * one is needed.
 */
export type GetIdToken = (refusedToken?: string) => Promise<string | null>

/** The listener is called after every sign-in and sign-out, and not when a token was renewed. */
export type OnSessionChange = (listener: () => void) => Off
