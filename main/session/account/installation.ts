// What the server says of itself before anybody is signed in: whether it is new, so that the first user makes an account by
// signing in, and which ways of signing in it has.

import { type Installation, SIGN_IN_WAYS, UNKNOWN_INSTALLATION } from '../../../common/installation'
import { config } from '../../core/config'
import { inTime } from '../../core/time-limit'
import { exchange, recordOf } from './exchange'

/** The sign-in screen waits for the answer, but no longer than this. */
const LIMIT_MS = 2000

/** Null: the server couldn't be asked. */
export const getInstallation = (): Promise<Installation | null> => inTime(LIMIT_MS, readInstallation())

async function readInstallation(): Promise<Installation | null> {
  const { ok, status, json } = await exchange(`${config().accountsUrl}/api/config/installation`)
  if (ok) return installationIn(recordOf(json.data))
  // An older server doesn't know the question.
  return status < 500 ? UNKNOWN_INSTALLATION : null
}

const NAMES = { google: 'Google', microsoft: 'Microsoft' } as const
const LIST_WITH_OR = new Intl.ListFormat('en-GB', { type: 'disjunction' })

/**
 * The ways to sign in that an error may recommend, as "email and password, Google or Microsoft". Those that this server
 * doesn't have are left out.
 */
export async function passwordOr(...ways: (keyof typeof NAMES)[]): Promise<string> {
  const { signInWays } = (await getInstallation()) ?? UNKNOWN_INSTALLATION
  const availableWays = ways.filter(way => signInWays.includes(way)).map(way => NAMES[way])
  return LIST_WITH_OR.format(['email and password', ...availableWays])
}

const installationIn = ({ isNew, signInWays }: Record<string, unknown>): Installation => ({
  isNew: isNew === true,
  signInWays: Array.isArray(signInWays)
    ? SIGN_IN_WAYS.filter(way => signInWays.includes(way))
    : UNKNOWN_INSTALLATION.signInWays,
})
