// Keeps passwords and tokens that people paste inside a repository's address. They stay on this computer, sealed, and
// git gets them only for that address.

import { splitLogin } from '../../core/address-login'
import { remember } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { readSealedFile, writeSealedFile } from '../../core/sealed-file'
import { serialized } from '../checkout/queue'
import { loginSettings } from '../token-env'
import { githubRepo } from './addresses'

/** "name:password" by address. */
type Logins = Record<string, string>

const FILE = 'repository-logins.bin'

/** Saves the login of an address, and gives the address without it, as it may be stored and shown. */
export async function keepLogin(addressWithLogin: string): Promise<Result<string>> {
  const { address, login } = splitLogin(addressWithLogin)
  // For GitHub, the connected account is used instead.
  if (!login || githubRepo(address)) return ok(address)
  hideInOutput(login)
  const saved = await serialized(FILE, async () =>
    writeSealedFile(FILE, { ...(await readLogins()), [address]: login }),
  )
  if (saved.ok) return ok(address)
  const advice = 'Use the address without the password: git then asks your own credential helper.'
  return fail(saved.error.code, `The password in the address can’t be kept. ${saved.error.message} ${advice}`)
}

/** Git's settings with the saved login for this address. Empty: there is none. */
export async function keptLoginSettings(origin: string): Promise<Record<string, string>> {
  const { address, login: loginInAddress } = splitLogin(origin)
  // A clone of the user's may have the login in its address. Git uses that by itself.
  if (loginInAddress) {
    hideInOutput(loginInAddress)
    return {}
  }

  const login = (await readLogins())[address]
  if (!login) return {}
  hideInOutput(login)
  return loginSettings(address, login)
}

const readLogins = async (): Promise<Logins> => ((await readSealedFile(FILE)) ?? {}) as Logins

/** Has the password masked in all logs and messages. A long name counts as a token, which some hosts take in its place. */
function hideInOutput(login: string): void {
  const [name = '', ...password] = login.split(':')
  remember('repository password', password.join(':') || name)
  if (name.length >= 20) remember('repository token', name)
}
