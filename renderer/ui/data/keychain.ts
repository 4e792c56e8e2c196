/** Whether this computer keeps secrets, and what is said where it doesn't: before somebody types one. */
import { capitalized, OS } from '../format'
import { plain, useApi } from './requests'

/** False only once it is known. */
export const useKeychain = (): boolean =>
  useApi(
    'app.keeps-secrets',
    plain(() => window.plovin!.keepsSecrets()),
    [],
    { keep: false },
  ).data !== false

export const UNTIL_QUIT = `Connected until you quit: ${OS.noKeychain} to stay connected.`
export const NO_KEYCHAIN = `${capitalized(OS.noKeychain)} to keep what is entered here.`
