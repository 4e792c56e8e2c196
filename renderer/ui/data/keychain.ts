/** Whether this computer keeps secrets, and what is said where it doesn't: before somebody types one. */
import { capitalized, OS } from '../format'
import { plain, useApi } from './requests'

/** What is so and what helps; null while nothing is known to be wrong. */
export function useKeychainProblem(): string | null {
  const { data } = useApi(
    'app.keeps-secrets',
    plain(() => window.plovin!.keepsSecrets()),
    [],
    { keep: false },
  )
  if (data === 'locked') return OS.lockedKeychain
  return data === false ? OS.noKeychain : null
}

/** False only once it is known. */
export const useKeychain = (): boolean => useKeychainProblem() === null

/** Beside a sign-in that works; null where it lasts. */
export function useUntilQuit(how: 'connected' | 'signed in' = 'connected'): string | null {
  const problem = useKeychainProblem()
  return problem && `${capitalized(how)} until you quit: ${problem} to stay ${how}.`
}

/** Over fields; null where their content is kept. */
export function useNotKept(): string | null {
  const problem = useKeychainProblem()
  return problem && `${capitalized(problem)} to keep what is entered here.`
}
