// Whether anybody has ever signed in here: a new user has to know that they make their account by it.

import { config } from '../../core/config'
import { exchange, recordOf } from './exchange'

/** Nobody waits longer for a sign-in screen because of it. */
const LIMIT_MS = 2000

/** An older service doesn't say, and then nothing is new. */
export async function isNewInstallation(): Promise<boolean> {
  const asked = exchange(`${config().accountsUrl}/api/config/installation`).then(
    ({ ok, json }) => ok && recordOf(json.data).isNew === true,
    () => false,
  )
  const late = new Promise<false>(resolve => setTimeout(resolve, LIMIT_MS, false).unref())
  return Promise.race([asked, late])
}
