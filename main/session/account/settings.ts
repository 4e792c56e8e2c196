// What the accounts service publishes for signing in, fetched once in the life of this process.

import { config } from '../../core/config'
import { exchange, recordOf, requireAnswer, textOf } from './exchange'
import { AuthFailure } from './failure'

/** The web sign-in library gets the whole record. `apiKey` goes with every request to the identity service. */
export type SignInSettings = Record<string, unknown> & { apiKey: string }

let cachedSettings: SignInSettings | null = null

export async function getSignInSettings(): Promise<SignInSettings> {
  if (cachedSettings) return cachedSettings
  const answer = requireAnswer(await exchange(`${config().accountsUrl}/api/config/firebase`))
  if (!answer.ok) throw new AuthFailure('config_unavailable', 'Couldn’t load the sign-in settings.')
  const data = recordOf(answer.json.data)
  const apiKey = textOf(data.apiKey)
  if (!apiKey) throw new AuthFailure('config_unavailable', 'The sign-in settings are invalid.')
  cachedSettings = { ...data, apiKey }
  return cachedSettings
}
