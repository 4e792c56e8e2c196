// Where each service is found behind the one listener.

import { PIPELINE_PATH, portalAddress } from './house'

export const TOKEN_PATH = '/tokens/v1'
export const LIBRARY_PATH = '/sign-in-library'
export const DOCS_PATH = '/docs/'
/** Where people sign in to a team's server. Embedded in the application, the path is a secret made at each start. */
export const TEAM_IDENTITY_PATH = '/identity/v1'
export const RELEASES_PATH = '/releases'

/**
 * All addresses that the application needs, named by the variables that it reads them from. `identityPath` is where
 * people sign in. In the embedded services it is also where they ask for a new password.
 */
export const addressesAt = (
  address: string,
  identityPath: string,
  { isEmbedded }: { isEmbedded: boolean },
) => ({
  PLOVIN_B2C_URL: address,
  PLOVIN_PIPELINE_API_URL: address + PIPELINE_PATH,
  PLOVIN_FIREBASE_IDENTITY_URL: address + identityPath,
  ...(isEmbedded && { PLOVIN_PASSWORD_RESET_URL: `${address}${identityPath}/forgot-password` }),
  PLOVIN_FIREBASE_SECURETOKEN_URL: address + TOKEN_PATH,
  PLOVIN_FIREBASE_SDK_URL: address + LIBRARY_PATH,
  PLOVIN_ACCOUNT_URL: portalAddress({ address }),
  PLOVIN_DOCS_URL: address + DOCS_PATH,
  PLOVIN_RELEASES_URL: address + RELEASES_PATH,
})
