// What the server says of itself before anybody is signed in: a new user has to know that they make their account by it, and
// nobody is sent to a way of signing in that it doesn't have.

import { type Installation, SIGN_IN_WAYS, UNKNOWN_INSTALLATION } from '../../../common/installation'
import { config } from '../../core/config'
import { inTime } from '../../core/time-limit'
import { exchange, recordOf } from './exchange'

/** Nobody waits longer for a sign-in screen because of it. */
const LIMIT_MS = 2000

/** Null: it couldn't be asked. */
export async function getInstallation(): Promise<Installation | null> {
  const asked = exchange(`${config().accountsUrl}/api/config/installation`).then(({ ok, status, json }) => {
    if (ok) return installationIn(recordOf(json.data))
    if (status < 500) return UNKNOWN_INSTALLATION
    return null
  })
  return inTime(LIMIT_MS, asked)
}

const NAMES = { google: 'Google', microsoft: 'Microsoft' } as const
const EITHER = new Intl.ListFormat('en-GB', { type: 'disjunction' })

/** "email and password, Google or Microsoft": what an error may recommend, without those of the named that aren't to be had. */
export async function passwordOr(...named: (keyof typeof NAMES)[]): Promise<string> {
  const { signInWays } = (await getInstallation()) ?? UNKNOWN_INSTALLATION
  const others = named.filter(way => signInWays.includes(way)).map(way => NAMES[way])
  return EITHER.format(['email and password', ...others])
}

const installationIn = ({ isNew, signInWays }: Record<string, unknown>): Installation => ({
  isNew: isNew === true,
  signInWays: Array.isArray(signInWays)
    ? SIGN_IN_WAYS.filter(way => signInWays.includes(way))
    : UNKNOWN_INSTALLATION.signInWays,
})
