/** Whether this computer keeps secrets, and what is said where it doesn't: before somebody types one. */
import { capitalized, OS } from '../format'
import { asResult, useApi } from './requests'

/** Why secrets can't be kept here, and what helps. Null while nothing is known to be wrong. */
export function useKeychainProblem(): string | null {
  const { data } = useApi(
    'app.keeps-secrets',
    asResult(() => window.plovin!.keepsSecrets()),
    [],
    { keep: false },
  )
  if (data === 'locked') return OS.lockedKeychain
  return data === false ? OS.noKeychain : null
}

/** True also until the main process has answered: nobody is warned too early. */
export const useKeepsSecrets = (): boolean => useKeychainProblem() === null

/** Stands beside a sign-in that will be forgotten when the application quits. Null where it lasts. */
export function useUntilQuitNote(how: 'connected' | 'signed in' = 'connected'): string | null {
  const problem = useKeychainProblem()
  return problem && `${capitalized(how)} until you quit: ${problem} to stay ${how}.`
}

/** Stands over fields whose content can't be kept. Null where it can. */
export function useNotKeptNote(): string | null {
  const problem = useKeychainProblem()
  return problem && `${capitalized(problem)} to keep what is entered here.`
}
