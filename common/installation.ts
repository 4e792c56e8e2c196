// What a server tells those who are about to sign in.

/** Besides email and password, which every server takes. */
export const SIGN_IN_WAYS = ['passkey', 'google', 'microsoft', 'sso'] as const
export type SignInWay = (typeof SIGN_IN_WAYS)[number]

export interface Installation {
  /** Nobody has an account yet: whoever signs in next makes the first one, with any address and password. */
  isNew: boolean
  signInWays: readonly SignInWay[]
}

/** For older servers, which don't say: only trying shows which ways they have. */
export const UNKNOWN_INSTALLATION: Installation = { isNew: false, signInWays: SIGN_IN_WAYS }
