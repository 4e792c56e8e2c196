// Passwords and tokens that people paste inside a repository's address. They stay on this computer, sealed, and git gets
// them only for that address.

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

/** Gives the address as it may be stored and shown. */
export async function keepLogin(given: string): Promise<Result<string>> {
  const { address, login } = splitLogin(given)
  // GitHub is reached with the account that is connected.
  if (!login || githubRepo(address)) return ok(address)
  hide(login)
  const saved = await serialized(FILE, async () =>
    writeSealedFile(FILE, { ...(await read()), [address]: login }),
  )
  if (saved.ok) return ok(address)
  const advice = 'Use the address without the password: git then asks your own credential helper.'
  return fail(saved.error.code, `The password in the address can’t be kept. ${saved.error.message} ${advice}`)
}

export async function keptLoginSettings(origin: string): Promise<Record<string, string>> {
  const { address, login: own } = splitLogin(origin)
  // A clone that the user has made themselves may have it in its settings.
  if (own) hide(own)
  const login = own ? undefined : (await read())[address]
  if (!login) return {}
  hide(login)
  return loginSettings(address, login)
}

const read = async (): Promise<Logins> => ((await readSealedFile(FILE)) ?? {}) as Logins

/** Some hosts take a token as the name. */
function hide(login: string): void {
  const [name = '', ...password] = login.split(':')
  remember('repository password', password.join(':') || name)
  if (name.length >= 20) remember('repository token', name)
}
